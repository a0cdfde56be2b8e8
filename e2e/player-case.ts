/*
 * Builds a two-chapter detective story as an exported folder for the player, in the orientation
 * the caller names. The film `start` leads to the question `ask`; `search` sets `knife` and goes
 * on to `accuse`, where presenting the knife leads to `won`, while `leave` plays `hall` and comes
 * back to `ask`. Connections name an output as `option-` and its id, so an output and its
 * connection have to be renamed together.
 */
import { OFFICIAL_DETECTIVE_ID, OFFICIAL_VOICE_ID, defaultOfficialBindingsFor, listOfficialExtensions } from '#core';
import { CONTROL_ITEM_EVIDENCE, CONTROL_ITEM_STARMAP } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  type WorkParts,
} from '#schema/testing/work-builder.ts';
import { ExportedFolder } from './player-export.ts';

/**
 * The handle `end` sits at the film's full length, and connections that leave a film start from
 * it.
 */
const film = (id: string, totalDuration: number, more = {}) => {
  const handles = [{ id: 'end', timestamp: totalDuration, label: '' }];
  return buildScene(id, { videoAssetId: 'assets/film.mp4', totalDuration, handles, ...more });
};

/**
 * Each button shares its id with its output. The first stands at x -0.2 and later ones at 0.2: 0.4
 * apart at a width of 0.3 leaves a gap of 0.1, but a third would cover the second.
 */
const choice = (id: string, choicePrompt: string, outputs: { id: string; name: string }[]) => {
  const entities = outputs.map(({ id: outputId, name }, position) => ({
    id: outputId,
    type: 'button',
    name,
    transform: { x: position ? 0.2 : -0.2, y: 0.1, w: 0.3, h: 0.1 },
    visual: { text: name },
    triggerBinding: { mode: 'output', outputId },
  }));
  return buildInteraction(id, { choicePrompt, timeoutSeconds: -1, stage: { entities, outputs } });
};

const clue = (id: string, name: string, category: string, description: string, defaultValue = true) => ({
  id,
  name,
  category,
  description,
  defaultValue,
  relatedCharacters: ['露比', '市长'],
});

const search = {
  id: 'search',
  name: '搜查书房',
  variableEffects: [{ variableName: 'knife', operator: '=', value: true }],
};
/**
 * Nothing in this work sets `presentedPropId`; `search` sets `knife` alone, which is not enough
 * for this output.
 */
const caught = {
  id: 'caught',
  name: '击溃防线',
  requiredConditions: [{ variableName: 'presentedPropId', operator: '==', value: 'knife' }],
};
const MOUNTS: Record<string, { viewId: string; nodeId: string; config: unknown }> = {
  [OFFICIAL_VOICE_ID]: {
    viewId: 'input',
    nodeId: 'ask',
    config: { optionIntents: { search: { keywords: ['找找'] } } },
  },
  [OFFICIAL_DETECTIVE_ID]: { viewId: 'present', nodeId: 'accuse', config: {} },
};

/** A case: an answer in one's own words finds the knife, the knife convicts, and the second chapter has a price. */
const caseWork = (screenOrientation: string): WorkParts => ({
  meta: { screenOrientation },
  main: {
    controlLayout: { hudItems: [CONTROL_ITEM_STARMAP, CONTROL_ITEM_EVIDENCE] },
    commercial: {
      points: [],
      defaults: { freeChapterCount: 1, policy: { mode: 'restricted', methods: ['coins', 'ad'], coinPrice: 25 } },
    },
  },
  variables: {
    importantInfo: [],
    props: [
      clue('watch', '死者停摆的金怀表', 'timeline', '表盖在坠地时摔碎，指针停在十点零五分。'),
      clue('word', '管家的证词', 'testimony', '十点过后没有人离开过公馆。'),
      clue('knife', '带血的裁纸刀', 'physical', '在书桌抽屉深处搜出，刀刃带有血迹与暗红指纹。', false),
    ],
  },
  officialExtensions: listOfficialExtensions().map((definition) => {
    // Extensions listed in `MOUNTS` get one more binding, after their defaults; the others keep
    // the defaults.
    const { id, version } = definition;
    const mounted = MOUNTS[id] ? [{ id: 'mounted', ...MOUNTS[id] }] : [];
    return { id, version, bindings: [...defaultOfficialBindingsFor(definition), ...mounted] };
  }),
  chapters: [
    buildChapter({
      scenes: [film('start', 1, { isEntry: true }), film('hall', 30), film('won', 1, { endingType: 'victory' })],
      interactions: [
        choice('ask', '你打算怎么做？', [search, { id: 'leave', name: '离开' }]),
        { ...choice('accuse', '', [caught]), zoneMusic: { audioAssetId: 'assets/film.mp4', volume: 60 } },
      ],
      connections: [
        buildConnection('start', 'end', 'ask'),
        buildConnection('ask', 'option-search', 'accuse'),
        buildConnection('ask', 'option-leave', 'hall'),
        buildConnection('hall', 'end', 'ask'),
        buildConnection('accuse', 'option-caught', 'won'),
      ],
    }),
    buildChapter({ title: '雾中的灯塔', scenes: [film('sequel', 30, { isEntry: true })] }),
  ],
});

/**
 * Every scene names the same film, so one file is made, as long as the longest scene. The caller
 * has to serve the folder and end it.
 */
export const exportCase = (screenOrientation: string) =>
  new ExportedFolder(caseWork(screenOrientation), { 'assets/film.mp4': { colour: 'teal', seconds: 30, tone: 300 } });
