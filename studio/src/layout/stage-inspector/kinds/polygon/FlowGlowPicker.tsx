/*
 * Shows the flow glow effects as a grid of buttons, each with a small live preview, and reports
 * the chosen one to its owner, which holds the selection. Visibility in the gallery decides which
 * overlays are mounted. The performance setting, the foreground state, the pointer or focus and a
 * rotating spotlight then decide which of them play. Arrow keys move focus by position in the
 * grid, so the buttons have to stay in the order of `CARD_ORDER`.
 */
import { Ban, Check } from 'lucide-react';
import { type KeyboardEvent, memo, useRef, useState } from 'react';
import { clamp, FLOW_GLOW_EFFECTS, pointsToSvgPolygonString } from '#core';
import type { FlowGlowConfig } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StageFlowGlowOverlay } from '#studio/layout/stage/entities/StageFlowGlowOverlay.tsx';
import { usePerfState } from '#studio/state/performance/knobs.ts';
import { Note } from '../../card/rows.tsx';
import { useCardsInView, useIsInForeground, useSpotlight } from './spotlight.ts';

type Effect = FlowGlowConfig['effectType'];
type CardId = Effect | 'none';

/**
 * Has to match the order of `cards` in the picker: the spotlight gets this list, and `moveFocus`
 * takes its length as the bound for button positions.
 */
const CARD_ORDER: readonly CardId[] = ['none', ...FLOW_GLOW_EFFECTS.map(({ id }) => id)];

const PREVIEW_POINTS = [
  { id: 'a', name: 'A', x: 0.25, y: 0.18 },
  { id: 'b', name: 'B', x: 0.73, y: 0.22 },
  { id: 'c', name: 'C', x: 0.83, y: 0.59 },
  { id: 'd', name: 'D', x: 0.57, y: 0.82 },
  { id: 'e', name: 'E', x: 0.18, y: 0.69 },
];
/** Starts each animation partway through, so that previews that stand still show their effect. */
const PREVIEW_PHASE_SHIFT = 0.35;
const PREVIEW_SIZE = 44;

interface FlowGlowPickerProps {
  value: CardId;
  /** The colours and sizes in which every effect is previewed. */
  config: FlowGlowConfig;
  onSelect: (id: CardId) => void;
}

/** The gallery of effects. May play the one under the pointer, and one other, which changes every 3 seconds. */
export function StageFlowGlowPicker({ value, config, onSelect }: FlowGlowPickerProps) {
  const { t, lang } = useLanguage();
  const mode = usePerfState().knobs.flowGlowPreview;
  const gallery = useRef<HTMLDivElement>(null);
  const { near, onScreen } = useCardsInView(gallery);
  // Mode "off" stops all motion. A mode other than "auto" still lets the pointed card play, but
  // gets no spotlight.
  const mayMove = useIsInForeground() && mode !== 'off';
  const spotlight = useSpotlight(CARD_ORDER, onScreen, mayMove && mode === 'auto');
  const [pointed, setPointed] = useState<CardId | null>(null);
  const { primaryColor, secondaryColor, strokeWidth, glowRadius, speed, fillOpacity } = config;
  // Leaves out `effectType`, which each card supplies for itself. The fields are spread into
  // separate props, so a new object on each render does not by itself defeat the memo on
  // `Preview`.
  const look = { primaryColor, secondaryColor, strokeWidth, glowRadius, speed, fillOpacity };
  const cards = [
    { id: 'none' as const, name: t('flowGlowPicker.none', '无特效') },
    ...FLOW_GLOW_EFFECTS.map(({ id, name, nameEn }) => ({ id, name: lang === 'en' ? nameEn : name })),
  ];
  return (
    <div className="flex flex-col gap-1.5" data-hint-anchor="stage-flow-glow-picker">
      <Note>
        {mode === 'auto'
          ? t('flowGlowPicker.help', '点击效果直接应用；动效在可视区逐个轮播预览')
          : t('flowGlowPicker.help_low_perf', '点击效果直接应用；当前为性能模式，悬停卡片可预览动效')}
      </Note>
      <div ref={gallery} className="glow-gallery" role="group" aria-label={t('flowGlowPicker.label', '流光特效库')}>
        {cards.map(({ id, name }, index) => {
          const point = () => setPointed(id);
          // Clears the mark only if this card still holds it. If card A has focus and the pointer
          // enters B, a later blur of A must not stop B.
          const leave = () => setPointed((latest) => (latest === id ? null : latest));
          // A focused or spotlighted card that has scrolled out of view does not play.
          const isPlaying = mayMove && onScreen.has(id) && (id === pointed || id === spotlight);
          return (
            <button
              key={id}
              type="button"
              data-card={id}
              title={name}
              aria-label={name}
              aria-pressed={id === value}
              onClick={() => onSelect(id)}
              onKeyDown={(event) => moveFocus(event, index)}
              onPointerEnter={point}
              onFocus={point}
              onPointerLeave={leave}
              onBlur={leave}
            >
              {id === 'none' ? (
                <Ban size={18} />
              ) : (
                <Preview {...look} effectType={id} isDrawn={near.has(id) || onScreen.has(id)} isPlaying={isPlaying} />
              )}
              {id === value && <Check className="absolute top-0.5 right-0.5 size-3 text-accent" />}
            </button>
          );
        })}
      </div>
    </div>
  );
}

type PreviewProps = Omit<FlowGlowConfig, 'enabled' | 'presetId'> & { isDrawn: boolean; isPlaying: boolean };

/**
 * Memoised so that a moving spotlight redraws the cards whose props changed and not the whole
 * gallery. The outline is drawn even without the overlay, so a card far from view keeps its size
 * and shape.
 */
const Preview = memo(function Preview({ isDrawn, isPlaying, ...settings }: PreviewProps) {
  return (
    <span className="relative" style={{ width: PREVIEW_SIZE, height: PREVIEW_SIZE }}>
      <svg viewBox="0 0 100 100" className="size-full fill-none stroke-line-strong" aria-hidden>
        <polygon points={pointsToSvgPolygonString(PREVIEW_POINTS)} />
      </svg>
      {isDrawn && (
        <StageFlowGlowOverlay
          entityId={`picker-${settings.effectType}`}
          points={PREVIEW_POINTS}
          glowConfig={{ ...settings, enabled: true }}
          width={PREVIEW_SIZE}
          height={PREVIEW_SIZE}
          playing={isPlaying}
          phaseShift={PREVIEW_PHASE_SHIFT}
          quality="lite"
        />
      )}
    </span>
  );
});

/**
 * Moves focus from the button at `index`. Focus also marks the target as pointed, so keyboard
 * users get the moving preview too.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>, index: number): void {
  const gallery = event.currentTarget.parentElement!;
  // The computed style lists one width per column, such as "80px 80px 80px", so counting the parts
  // gives the present number of columns, here 3.
  const columns = getComputedStyle(gallery).gridTemplateColumns.split(' ').length;
  // With 3 columns, down from position 4 leads to 7, and up from 1 gives -2, which is clamped to
  // 0. The infinite steps of Home and End are clamped to the first and last card.
  const steps: Record<string, number> = {
    ArrowRight: 1,
    ArrowLeft: -1,
    ArrowDown: columns,
    ArrowUp: -columns,
    Home: -Infinity,
    End: Infinity,
  };
  const step = steps[event.key];
  // Other keys, such as Tab and Enter, keep their normal effect.
  if (step === undefined) return;
  event.preventDefault();
  // Keeps the key from the stage, where the left and right arrows move the playhead.
  event.stopPropagation();
  // Relies on the gallery's children being the card buttons and nothing else.
  (gallery.children[clamp(index + step, 0, CARD_ORDER.length - 1)] as HTMLElement).focus();
}
