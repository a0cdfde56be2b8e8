/*
 * Keeps track of which nodes each batch dialog works on and draws the dialog while it has targets.
 * What the dialogs show at first is read from the snapshot, and their results go to `editor`.
 * Applying, clearing and cancelling all set the targets back to null, which unmounts the dialog,
 * so the next opening starts with a fresh draft.
 */
import { useMemo, useState } from 'react';
import type { PloqSnapshot, PloqZoneMusic } from '#schema';
import type { CanvasProps } from './props.ts';
import { GroupNameBatchDialog } from './GroupNameBatchDialog.tsx';
import { ZoneMusicBatchDialog } from './ZoneMusicBatchDialog.tsx';

/** The dialogs that set the zone music or the group of nodes. Setting a dialog's targets opens it. */
export function useCanvasBatchDialogs({ snapshot, editor }: Pick<CanvasProps, 'snapshot' | 'editor'>) {
  const [zoneMusicTargets, setZoneMusicTargets] = useState<readonly string[] | null>(null);
  const [groupNameTargets, setGroupNameTargets] = useState<readonly string[] | null>(null);
  const zone = useMemo(() => readZoneMusic(snapshot, zoneMusicTargets), [snapshot, zoneMusicTargets]);
  const group = useMemo(() => readGroupNames(snapshot, groupNameTargets), [snapshot, groupNameTargets]);

  // Called without an argument to clear: the editor then gets `undefined` as the music for the
  // same targets.
  const applyZoneMusic = (zoneMusic?: PloqZoneMusic) => {
    if (zoneMusicTargets) editor.batchUpdateZoneMusic(zoneMusicTargets, zoneMusic);
    setZoneMusicTargets(null);
  };
  const applyGroupName = (groupName?: string) => {
    if (groupNameTargets) editor.batchUpdateGroupName(groupNameTargets, groupName);
    setGroupNameTargets(null);
  };
  const dialogsElement = (
    <>
      {zoneMusicTargets && (
        <ZoneMusicBatchDialog
          targetCount={zoneMusicTargets.length}
          alreadyConfiguredCount={zone.configuredCount}
          initialValue={zone.initialValue}
          resources={snapshot?.resources}
          onApply={applyZoneMusic}
          onClear={() => applyZoneMusic()}
          onCancel={() => setZoneMusicTargets(null)}
        />
      )}
      {groupNameTargets && (
        <GroupNameBatchDialog
          targetCount={groupNameTargets.length}
          groupNames={group.names}
          existingGroupNames={group.existingNames}
          onApply={applyGroupName}
          onClear={() => applyGroupName()}
          onCancel={() => setGroupNameTargets(null)}
        />
      )}
    </>
  );
  return { setZoneMusicTargets, setGroupNameTargets, dialogsElement };
}

type Snapshot = PloqSnapshot | null | undefined;
type Targets = readonly string[] | null;

function nodesOf(snapshot: Snapshot, targets: Targets) {
  // Null targets give no chapters, so nothing is searched while a dialog is closed. A snapshot
  // that is not there ends the same way.
  const chapters = (targets && snapshot?.chapters) || [];
  // Scenes of all chapters come before any interaction, and this order decides which music counts
  // as the first. If an interaction in chapter 1 and a scene in chapter 2 both have music, the
  // dialog starts with the scene's.
  const nodes = [...chapters.flatMap(({ scenes }) => scenes), ...chapters.flatMap((chapter) => chapter.interactions)];
  return { nodes, chosen: nodes.filter(({ id }) => targets?.includes(id)) };
}

function readZoneMusic(snapshot: Snapshot, targets: Targets) {
  // The empty array makes `flatMap` skip nodes without music, so the first entry is that of the
  // first chosen node that has some, or undefined if none has.
  const configured = nodesOf(snapshot, targets).chosen.flatMap(({ zoneMusic }) => zoneMusic ?? []);
  return { configuredCount: configured.length, initialValue: configured[0] };
}

function readGroupNames(snapshot: Snapshot, targets: Targets) {
  const { nodes, chosen } = nodesOf(snapshot, targets);
  // `??` keeps nodes without a group as '', while `||` drops them from the names on offer. Chosen
  // nodes with "A", " A " and no group give `['A', '']` for `names`, but only "A" for
  // `existingNames`, which also takes in the nodes that were not chosen.
  return {
    names: [...new Set(chosen.map(({ groupName }) => groupName?.trim() ?? ''))],
    existingNames: [...new Set(nodes.flatMap(({ groupName }) => groupName?.trim() || []))],
  };
}
