/*
 * Builds the dropdown that switches between a page of the player and an extension's view.
 * SourceMenu holds no selection: it gets the candidates and the current one, and passes a changed
 * pick to `onPick`. RenderSourceSelect derives both from the mounts of a slot and turns a pick
 * into a change of mounts, while EscapeDialogConfigPane uses the same menu with a choice stored
 * elsewhere.
 */
import { ChevronDown, Layers } from 'lucide-react';
import type { PloqExtensionSlot, PloqSnapshot } from '#schema';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { listSlotCandidates, setMounted, type SlotCandidate } from './shellViews.ts';

/**
 * Menu id of the player's own page. It has to differ from the id of every candidate, because a
 * pick of it reaches `onPick` as undefined only by finding no candidate.
 */
const BUILTIN = '__builtin__';

/**
 * `size` stands before the spread and `className` after it, so a caller can change the size but
 * not the class.
 */
export function RenderSourceTrigger({ label, ...button }: StudioButtonProps & { label: string }) {
  return (
    <StudioButton size="compact" {...button} className="render-source">
      <Layers />
      <span>{label}</span>
      <ChevronDown />
    </StudioButton>
  );
}

interface SourceMenuProps {
  title: string;
  builtinLabel: string;
  candidates: readonly SlotCandidate[];
  current: SlotCandidate | undefined;
  /** Called with undefined for the player's own page. The author is told of an error that it throws. */
  onPick: (candidate: SlotCandidate | undefined) => void;
}

/** The choice between a page of the player and the views that can stand in for it. */
export function SourceMenu({ title, builtinLabel, candidates, current, onPick }: SourceMenuProps) {
  const currentId = current?.id ?? BUILTIN;
  const pick = (id: string) => {
    try {
      // Picking the checked entry again changes nothing. Otherwise `onPick` has to throw
      // synchronously for its error to reach the notice.
      if (id !== currentId) onPick(candidates.find((candidate) => candidate.id === id));
    } catch (error) {
      notify('error', errorText(error));
    }
  };
  return (
    <div className="prop-group">
      <DropdownMenu
        trigger={<RenderSourceTrigger label={current?.label ?? builtinLabel} title={title} />}
        items={[{ id: BUILTIN, label: builtinLabel }, ...candidates].map(({ id, label }) => ({
          id,
          label,
          checked: id === currentId,
        }))}
        onPick={pick}
      />
    </div>
  );
}

interface RenderSourceSelectProps {
  snapshot: PloqSnapshot;
  slot: PloqExtensionSlot;
  builtinLabel: string;
}

export function RenderSourceSelect({ snapshot, slot, builtinLabel }: RenderSourceSelectProps) {
  const { t } = useLanguage();
  const actions = useExtensionViewMounts();
  // If several candidates are mounted, the first in the list counts as current. Going back to the
  // player's page therefore removes the mounts of all candidates, since any one left would be
  // found as current again.
  const candidates = listSlotCandidates(snapshot, slot);
  return (
    <SourceMenu
      title={t('inspector.renderSource.trigger_title', '切换渲染来源')}
      builtinLabel={builtinLabel}
      candidates={candidates}
      current={candidates.find(({ mounts }) => mounts.length > 0)}
      onPick={(picked) =>
        picked ? setMounted(picked, true, actions) : actions.removeMounts(candidates.flatMap(({ mounts }) => mounts))
      }
    />
  );
}
