/*
 * Declares the hints on exporting, media editing and a scene's video as data, in lists that
 * `BUILTIN_HINTS` joins. Their tests read usage flags, the open tab and panel, or the selected
 * scene.
 */
import { all, defineHint, flag, inPanel, not, onTab } from './definition.ts';
import { isSceneSelected, selectedScene, selectedSceneHasVideo } from './workFacts.ts';

/**
 * Both are of kind 'empty', so the scheduler doesn't show them as bubbles.
 */
export const runtimeExportHints = [
  defineHint({
    id: 'export.runtime-target',
    introducedIn: '1.1.68',
    kind: 'empty',
    anchor: 'runtime-export-target',
    priority: 20,
    texts: ['runtimeExport.hintTitle', 'runtimeExport.hintBody'],
    when: flag('runtimeExportOpen'),
    isDone: flag('runtimeExportReviewed'),
  }),
  defineHint({
    id: 'export.shared-transcode',
    introducedIn: '1.1.68',
    kind: 'empty',
    anchor: 'build-transcode-presets',
    priority: 20,
    texts: ['packaging.transcode.hintTitle', 'packaging.transcode.hintBody'],
    when: flag('buildTranscodeOpen'),
    isDone: flag('buildTranscodeSelected'),
  }),
];

export const mediaEditHints = [
  defineHint({
    id: 'media-edit.panel-location',
    introducedIn: '1.1.74',
    anchor: 'builtin.panel.inspector',
    placement: 'right',
    priority: 30,
    texts: 'media_edit_panel',
    when: onTab('media-edit'),
    isDone: inPanel('builtin.panel.inspector'),
  }),
];

export const sceneAudioHints = [
  defineHint({
    id: 'scene.video-volume',
    introducedIn: '1.1.80',
    anchor: 'inspector-scene-video-volume',
    placement: 'left',
    priority: 40,
    texts: 'scene_video_volume',
    when: all(isSceneSelected, selectedSceneHasVideo),
    // A missing volume counts as 100, so neither an untouched scene nor a missing selection
    // finishes the hint. Zero does, since `??` keeps it.
    isDone: (context) => (selectedScene(context)?.videoVolume ?? 100) !== 100,
  }),
];

/**
 * The middle test requires the scene to be found in the work. Without it, a stale selected id
 * would pass as a scene lacking a video.
 */
export const previzHints = [
  defineHint({
    id: 'scene.previz-placeholder',
    introducedIn: '1.1.124',
    anchor: 'inspector-scene-video',
    placement: 'left',
    priority: 42,
    texts: 'scene_previz',
    when: all(isSceneSelected, (context) => Boolean(selectedScene(context)), not(selectedSceneHasVideo)),
    isDone: selectedSceneHasVideo,
  }),
];
