/*
 * Shows an animation with its playback bar, or its source in the code editor, and switches between
 * the two. View, background and play settings are held in the outer component, so they survive
 * while `Player` is unmounted for the code view. `Player` connects the transport hook to the
 * holder element, the play key, the facts in the header and the bar below. Unwritten text is saved
 * before the code view is left, because the player then loads the file from its address again.
 */
import { Code, Eye, Grid3x3, Moon, Sparkles, Sun } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useRef, useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { getFileExtension } from '#studio/state/files/assetKinds.ts';
import { saveUnwrittenTexts } from '#studio/state/saving/TextFileDraft.ts';
import { usePlayKey } from '../usePlayKey.ts';
import { type ProjectFileProps, ViewerBar, ViewerFailure, ViewerLoading } from '../viewerParts.tsx';
import { formatFrameCount } from './readouts.ts';
import { TransportBar } from './TransportBar.tsx';
import { type PlaySettings, useTransport } from './useTransport.ts';

/**
 * Requested on the first switch to the source, so someone who just plays animations doesn't load
 * the editor through this component.
 */
const CodeEditorPanel = lazy(async () => ({ default: (await import('../code/CodeEditorPanel.tsx')).CodeEditorPanel }));

const FORMAT_BADGES: Record<string, string> = { pag: 'Tencent PAG', lottie: 'dotLottie (ZIP)', json: 'Lottie JSON' };

const BACKGROUNDS = [
  { name: 'checkerboard', look: 'is-checkerboard', text: '透明棋盘格背景', icon: <Grid3x3 /> },
  { name: 'dark', look: 'bg-black', text: '深色暗黑背景', icon: <Moon /> },
  { name: 'light', look: 'bg-white', text: '浅色纯白背景', icon: <Sun /> },
];

/**
 * A function of `t`, not a constant, so the labels follow the language in use at render. Both sets
 * must share the values 'player' and 'code', as these are what `viewMode` holds; they differ in
 * wording alone.
 */
const viewsFromPlayer = (t: TranslateFn) => [
  {
    value: 'player',
    label: t('viewer.animation.play', '动效'),
    description: t('viewer.animation.play_tip', '动效预览'),
    icon: <Eye />,
  },
  {
    value: 'code',
    label: t('viewer.animation.code', '源码'),
    description: t('viewer.animation.code_tip', '查看/编辑 JSON 代码'),
    icon: <Code />,
  },
];
const viewsFromCode = (t: TranslateFn) => [
  {
    value: 'player',
    label: t('viewer.animation.back', '动效预览'),
    description: t('viewer.animation.back_tip', '切换到动效预览'),
    icon: <Eye />,
  },
  {
    value: 'code',
    label: t('viewer.animation.json', 'JSON 源码'),
    description: t('viewer.animation.json_tip', '代码编辑'),
    icon: <Code />,
  },
];

/** Plays a Lottie or PAG file. Lottie JSON in the project can also be edited. Callers use the address as `key`. */
export function AnimationPreview({ url, isRemote, ...file }: ProjectFileProps & { url: string; isRemote: boolean }) {
  const { t } = useLanguage();
  const { relativePath } = file;
  const extension = getFileExtension(relativePath);
  const [viewMode, setViewMode] = useState('player');
  // Holds the class name itself. It marks the pressed button by comparison and is put on the stage
  // unchanged.
  const [background, setBackground] = useState(BACKGROUNDS[0]!.look);
  // Passed down to `useTransport`, which applies changes to the running player. A player mounted
  // later, after a visit to the source, starts with the values chosen before.
  const [settings, setSettings] = useState<PlaySettings>({ isLoop: true, speed: 1 });

  // `Player` isn't rendered in this branch, so the clean-up of its hook destroys the adapter.
  // Going back creates a new one, and the animation starts over. The switch waits until the save
  // has settled; a failed save is swallowed here and doesn't keep the author in the code view.
  if (viewMode === 'code') {
    // Saves the typed text before the player reads the file. The editor itself reports a failed write.
    const leaveCode = (mode: string) =>
      void saveUnwrittenTexts()
        .catch(() => undefined)
        .then(() => setViewMode(mode));
    return (
      <div className="viewer">
        <ViewerBar icon={<Sparkles />} relativePath={relativePath} badge={FORMAT_BADGES[extension]}>
          <SegmentedControl options={viewsFromCode(t)} value={viewMode} onChange={leaveCode} />
        </ViewerBar>
        <Suspense fallback={<ViewerLoading>{t('viewer.loading_code', '正在加载代码编辑器...')}</ViewerLoading>}>
          <CodeEditorPanel {...file} />
        </Suspense>
      </div>
    );
  }
  // The source switch is added just for JSON of the project. PAG and dotLottie files are binary,
  // and the editor receives a project root and a path, not a remote address.
  return (
    <Player {...{ url, relativePath, extension, background, settings }} onSettingsChange={setSettings}>
      <div role="group" title={t('viewer.animation.backgrounds', '切换动效背景')} className="flex gap-0.5">
        {BACKGROUNDS.map(({ name, look, text, icon }) => (
          <IconButton
            key={name}
            label={t(`viewer.animation.${name}`, text)}
            aria-pressed={look === background}
            onClick={() => setBackground(look)}
          >
            {icon}
          </IconButton>
        ))}
      </div>
      {extension === 'json' && !isRemote && (
        <SegmentedControl options={viewsFromPlayer(t)} value={viewMode} onChange={setViewMode} />
      )}
    </Player>
  );
}

interface PlayerProps {
  url: string;
  relativePath: string;
  extension: string;
  background: string;
  settings: PlaySettings;
  onSettingsChange: (settings: PlaySettings) => void;
  /** The buttons of the bar. */
  children: ReactNode;
}

function Player({ url, relativePath, extension, background, settings, onSettingsChange, children }: PlayerProps) {
  const { t } = useLanguage();
  // This element stays in the tree while loading and after a failure, when it is merely hidden,
  // because the effect in `useTransport` reads `holder.current` and needs it from the first mount.
  const holder = useRef<HTMLDivElement>(null);
  // Just 'pag' selects the PAG adapter; any other extension goes to the dotLottie one, JSON
  // included.
  const transport = useTransport(url, extension === 'pag', holder, settings);
  const { isLoading, loadError, duration, totalFrames, togglePlay } = transport;
  // The key, a click on the stage and the button of the bar share this one toggle, so they can't
  // disagree about the state.
  usePlayKey(togglePlay);
  // Derived from the two values the transport offers: 150 frames in 5 s give 30. Until the file is
  // loaded the duration is 0, and the fixed 30 avoids a division by zero.
  const fps = duration > 0 ? Math.round(totalFrames / duration) : 30;
  const facts = t('viewer.animation.facts', '{frames} 帧 · {seconds}s · {fps} FPS', {
    frames: formatFrameCount(totalFrames),
    seconds: duration.toFixed(2),
    fps,
  });
  return (
    <div className="viewer">
      <ViewerBar
        icon={<Sparkles />}
        relativePath={relativePath}
        badge={FORMAT_BADGES[extension]}
        facts={totalFrames > 0 && <span className="text-xs text-muted">{facts}</span>}
      >
        {children}
      </ViewerBar>
      <div className={`relative flex min-h-0 flex-1 ${loadError ? '' : background}`} onClick={togglePlay}>
        {isLoading && <ViewerLoading>{t('viewer.animation.loading', '加载动效中...')}</ViewerLoading>}
        {loadError && <ViewerFailure title={t('viewer.animation.error', '动效解析失败')} detail={loadError} />}
        <div ref={holder} className="absolute inset-4" hidden={loadError !== ''} />
      </div>
      <TransportBar transport={transport} settings={settings} onChange={onSettingsChange} />
    </div>
  );
}
