/*
 * Shows slot tags in two forms: toggle buttons for choosing them and plain badges for reading
 * them. The buttons keep no state of their own; a click hands the parent a new list.
 */
import type { ReactNode } from 'react';
import { EXTENSION_SLOT_TAGS, type ExtensionSlotTag } from '#schema';
import { slotTagLabel } from '#studio/player-extensibility/mounts/slots.ts';

interface SlotTagChipsProps {
  chosen: readonly ExtensionSlotTag[];
  onChange: (chosen: ExtensionSlotTag[]) => void;
  /** Stands before the tags. */
  children?: ReactNode;
}

/**
 * With `entry` chosen, a click on `overlay` passes on `entry, overlay`, and a second click filters
 * it out again. The list is therefore in the order of the clicks.
 */
export function SlotTagChips({ chosen, onChange, children }: SlotTagChipsProps) {
  return (
    <div className="preset-chips extension-chips">
      {children}
      {EXTENSION_SLOT_TAGS.map((tag) => (
        <button
          key={tag}
          type="button"
          className="preset-chip"
          aria-pressed={chosen.includes(tag)}
          onClick={() => onChange(chosen.includes(tag) ? chosen.filter((other) => other !== tag) : [...chosen, tag])}
        >
          {slotTagLabel(tag)}
        </button>
      ))}
    </div>
  );
}

export function SlotTagBadges({ tags }: { tags: readonly ExtensionSlotTag[] }) {
  return tags.map((tag) => (
    <span key={tag} className="studio-badge">
      {slotTagLabel(tag)}
    </span>
  ));
}
