/*
 * Shows a section whose collapsed state outlives the component. One stored record holds the states
 * of all sections under their `sectionKey`; it is read at mount and again whenever the storage
 * helper reports a change.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { isPlainObject } from '#schema';
import { useUserStorage } from '#studio/auth/session/userStorage.ts';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';
import { followStoredText, readStoredText, storeText } from '#studio/platform/storedText.ts';

function readCollapsed(storageKey: string): Record<string, unknown> {
  const stored = parseJson(readStoredText(storageKey));
  // Missing or malformed storage counts as an empty record, so the sections fall back to their
  // defaults.
  return isPlainObject(stored) ? stored : {};
}

interface CollapsibleSectionProps {
  sectionKey: string;
  title: string;
  defaultCollapsed?: boolean;
  children: ReactNode;
}

/** A section of the star map's pane. Whether it is collapsed is stored for each user, and shared among windows. */
export function CollapsibleSection({ sectionKey, title, defaultCollapsed = true, children }: CollapsibleSectionProps) {
  const storageKey = useUserStorage().scopedKey('brimvale_collapse_starmap');
  const [stored, setStored] = useState(() => readCollapsed(storageKey)[sectionKey]);
  useEffect(
    () => followStoredText(storageKey, () => setStored(readCollapsed(storageKey)[sectionKey])),
    [storageKey, sectionKey],
  );
  const toggle = (isCollapsed: boolean) => {
    setStored(isCollapsed);
    // The record is read afresh before writing, so that states stored meanwhile by other sections
    // or windows are kept. Writing back a copy from mount time would undo them.
    storeText(storageKey, JSON.stringify({ ...readCollapsed(storageKey), [sectionKey]: isCollapsed }));
  };
  return (
    <UnityComponent
      title={title}
      showChevron
      collapsed={typeof stored === 'boolean' ? stored : defaultCollapsed}
      onToggleCollapsed={toggle}
    >
      {children}
    </UnityComponent>
  );
}
