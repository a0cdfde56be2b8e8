/** Plays the work in the simulator, and tells what happened there. */
import { z } from 'zod';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import { findStoryNode } from '#studio/state/edits/connections.ts';
import { defineStudioApi, type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';
import {
  imageResult,
  isPageHidden,
  requireCamera,
  saveCapture,
  twoFrames,
  waitUntilAtRest,
  withCleanCapture,
} from '../capture/screenshots.ts';
import { lengthOf } from '../modelAnswers.ts';
import { getSimulatorEvents, getSimulatorPlayerControl, getSimulatorViewportControl } from '../simulatorControls.ts';
import type { StoryBridgeDriver } from '../simulatorProtocol.ts';
import { ensureSimulatorReady } from './readiness.ts';

/**
 * Shared by the operations that take no arguments.
 */
const NONE = z.object({});
/** Playing doesn't change the work, so by default the author isn't asked. */
const CONTROL = {
  category: 'simulator',
  access: 'mutation',
  writeClass: 'session-side-effect',
  requiresConfirmation: false,
} as const;
/**
 * A query here leaves the work alone but isn't free of effects: `getState` and the screenshot go
 * through `ensureSimulatorReady`, which may switch the viewport to the simulator.
 */
const QUERY = { category: 'simulator', access: 'query' } as const;

/**
 * Each call is a message to the player and a wait for its reply, so it rejects if none comes in
 * time. A reply without a state gives an empty object, and callers then read undefined fields
 * instead of failing.
 */
const stateOf = async (player: StoryBridgeDriver) => (await player.getRuntimeState()).state ?? {};

/**
 * `play` counts these states as success. Waiting at an interaction is among them, since the story
 * is then running and only needs the player's choice.
 */
const RUNNING = ['loading', 'playing', 'waiting_interaction', 'pending_transition'];

/** Defines an operation that sends a command to the player. */
function command<Parameters extends z.ZodObject>(
  id: `simulator.${string}`,
  about: { title: string; description: string; parameters: Parameters },
  send: (player: StoryBridgeDriver, parameters: z.output<Parameters>) => unknown,
): StudioApiDefinition {
  return defineStudioApi({
    id,
    ...CONTROL,
    ...about,
    // Readiness comes first, so a command may open the simulator and wait for it, and `send` isn't
    // called if that fails. The signal lets the caller cut this wait short.
    execute: async (parameters, { signal }) => send((await ensureSimulatorReady(signal)).bridge, parameters),
  });
}

export const simulatorApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'simulator.reload',
    ...CONTROL,
    title: '重载试玩模拟器',
    description: '重新加载当前工程的试玩与播放器沙箱，存档保留。它会改变试玩的运行状态，调用前应先确认。',
    parameters: NONE,
    // Only triggers the reload and returns at once, so `reloadedAt` is the time of the request,
    // not of a finished reload.
    execute: async () => {
      triggerSimulatorReload();
      return { reloadedAt: Date.now() };
    },
  }),
  defineStudioApi({
    id: 'simulator.getStatus',
    ...QUERY,
    title: '获取试玩状态',
    description: '检查工程是否已有可试玩的场景结构，以及试玩沙箱是否已挂载、已就绪。',
    parameters: NONE,
    // Reads what is there without opening the simulator, unlike `getState`. `isReady` speaks of
    // the work alone (the first chapter has a scene), while `sandboxReady` tells whether the
    // player takes commands; either can be true without the other.
    execute: async (_, context) => {
      const { chapters } = context.getSnapshot();
      const firstChapterScenes = chapters[0]?.scenes.length ?? 0;
      const player = getSimulatorPlayerControl();
      return {
        isReady: firstChapterScenes > 0,
        chaptersCount: chapters.length,
        firstChapterScenes,
        viewportMounted: getSimulatorViewportControl() !== null,
        sandboxMounted: player !== null,
        sandboxReady: player?.isReady() ?? false,
      };
    },
  }),
  defineStudioApi({
    id: 'simulator.getState',
    ...QUERY,
    title: '读取试玩运行态',
    description:
      '读取播放器当前的运行快照：章节、场景与交互节点、播放进度、是否暂停、结局状态以及全部运行期变量；options 是当前互动的分支，buttons 是画面上能按的贴片（章节之间的页面也有）。调试时先读它，弄清播放到了哪里、变量是多少。',
    parameters: NONE,
    execute: async (_, { signal }) => stateOf((await ensureSimulatorReady(signal)).bridge),
  }),
  defineStudioApi({
    id: 'simulator.getEventLog',
    ...QUERY,
    title: '读取试玩事件台账',
    description:
      '读取带时间的运行事件（就绪、场景切换、进出交互、变量变化、结局、错误），用来还原刚才发生了什么；最多保留 200 条。',
    parameters: z.object({ since: z.number().optional().describe('只返回此毫秒时间戳及之后的事件；省略则返回全部') }),
    execute: async ({ since }) => ({ events: getSimulatorEvents(since) }),
    // A long log loses its oldest events.
    toModel({ events }, _, room) {
      // Finds the longest tail of the log that fits, keeping 100 back for the rest of the answer.
      // The index is also the number of events dropped: if the tail from index 50 of 200 is the
      // first to fit, the answer has `earlierEvents: 50` and the last 150 events. With 0 (all fit)
      // or -1 (no tail fits), the whole log is returned.
      const firstShown = events.findIndex((_event, place) => lengthOf(events.slice(place)) < room - 100);
      return firstShown > 0 ? { earlierEvents: firstShown, events: events.slice(firstShown) } : { events };
    },
  }),
  command(
    'simulator.play',
    { title: '试玩起播', description: '开始或继续播放；试玩视口未打开时会自动打开。', parameters: NONE },
    async (player) => {
      player.play();
      // PLAY has no reply, so its effect is read back. Messages posted to one window arrive in
      // order, so the player gets the state request after PLAY. A missing `playbackState` becomes
      // an empty string, which isn't in `RUNNING` and so counts as not playing.
      const { playbackState = '', paused, buttons } = await stateOf(player);
      if (!paused && RUNNING.includes(playbackState)) return { playing: true, playbackState };
      const hint = '故事停在这里，没有继续播放；用 simulator_clickStageEntity 按 buttons 中的贴片继续';
      return { playing: false, playbackState, buttons, hint };
    },
  ),
  command(
    'simulator.pause',
    { title: '试玩暂停', description: '暂停播放，冻结画面与舞台时钟，便于对比截图。', parameters: NONE },
    (player) => {
      player.pause();
      return { playing: false };
    },
  ),
  command(
    'simulator.restart',
    { title: '试玩重开', description: '从头重新试玩，存档保留。', parameters: NONE },
    (player) => {
      player.restart();
      return { restarted: true };
    },
  ),
  command(
    'simulator.seek',
    {
      title: '试玩进度跳转',
      description:
        '把当前场景跳到指定秒位，用于验证时间轴打点与贴片的时间窗。最远到下一个有去向的打点或场景末尾；返回实际到达的秒位。',
      parameters: z.object({ seconds: z.number().min(0) }),
    },
    async (player, { seconds }) => {
      // The answer gives the time read back from the player, not the time asked for, because the
      // jump can end earlier: a request for 40 may answer 12.
      player.seek(seconds);
      return { seconds: (await stateOf(player)).time };
    },
  ),
  defineStudioApi({
    id: 'simulator.jumpToScene',
    ...CONTROL,
    title: '试玩跳转到节点',
    description: '从指定的场景或交互节点开始播放，直达有问题的节点。是否生效请用 simulator_getState 核对。',
    parameters: z.object({ nodeId: z.string().describe('场景或交互节点 ID') }),
    // Looks for the node in the chapters before touching the simulator, so an unknown ID fails at
    // once, without switching the viewport or waiting. The answer only repeats the ID and doesn't
    // prove that the jump took effect.
    execute: async ({ nodeId }, context) => {
      if (!context.getSnapshot().chapters.some((chapter) => findStoryNode(chapter, nodeId))) {
        throw new StudioApiError('NODE_NOT_FOUND', `作品里未找到节点: ${nodeId}（节点 ID 见 graph_getChapter）`);
      }
      (await ensureSimulatorReady(context.signal)).bridge.jumpToScene(nodeId);
      return { nodeId };
    },
  }),
  command(
    'simulator.selectOption',
    {
      title: '试玩选择分支',
      description: '在当前交互节点选择一个分支；没有生效时返回 selected=false 与此刻可选的分支。',
      parameters: z.object({
        optionId: z.string().describe('选项或舞台输出的 ID，见 graph_getChapter 或 stage_getStageData'),
      }),
    },
    async (player, { optionId }) => {
      // Has to be read before the command is sent, since the result is judged by comparing the two
      // states.
      const before = await stateOf(player);
      player.selectOption(optionId);
      const { entered, playbackState, sceneId, interactionId, options, buttons } = await stateOf(player);
      // A change in either field counts as an effect. If `playbackState` goes from
      // `waiting_interaction` to `playing`, `selected` is true; if both fields stay the same, the
      // answer adds the current options and buttons so that the caller can choose again.
      const selected = entered !== before.entered || playbackState !== before.playbackState;
      return { optionId, selected, sceneId, interactionId, ...(!selected && { options, buttons }) };
    },
  ),
  command(
    'simulator.clickStageEntity',
    {
      title: '试玩点击舞台贴片',
      description:
        '对当前画面上已渲染的舞台贴片发出一次真实点击，路径与玩家点击相同（手势、信号、监听器、变量或出口）。效果请用 simulator_getState 与 simulator_getEventLog 核对；贴片隐藏或不在当前节点时返回 clicked=false。',
      parameters: z.object({
        entityId: z.string().describe('见 simulator_getState 的 buttons，或 stage_getStageData 的 entities[].id'),
      }),
    },
    async (player, { entityId }) => {
      // Unlike the commands above, a click is a request with its own reply, so the result comes
      // from the player and needs no comparison of states. A reply without `clicked` counts as
      // false.
      const { clicked, reason } = await player.clickStageEntity(entityId);
      return { entityId, clicked: Boolean(clicked), reason };
    },
  ),
  defineStudioApi({
    id: 'simulator.captureScreenshot',
    ...QUERY,
    retrySafe: true,
    title: '查看试玩截图',
    description:
      '截取玩家所见的模拟设备屏幕（视频、舞台与选项），会自动适配设备缩放并复位平移。截图保存在工程的 agent-uploads/captures/ 并返回 savedPath，上下文压缩后仍可再次查看。仅桌面端可用。',
    parameters: NONE,
    execute: async (_, context) => {
      // Comes first, so that if it throws, the simulator hasn't been opened for nothing.
      const camera = requireCamera('SIMULATOR_CAPTURE', '试玩截图');
      await ensureSimulatorReady(context.signal);
      // The player and the viewport register separately, so a ready player doesn't prove that
      // there is a viewport to capture.
      const viewport = getSimulatorViewportControl();
      if (!viewport) {
        const message = '试玩视口未挂载：请确认试玩视口可见（simulator.getStatus 复查 viewportMounted）';
        throw new StudioApiError('SIMULATOR_NOT_MOUNTED', message);
      }
      if (isPageHidden()) throw new StudioApiError('SIMULATOR_CAPTURE_WINDOW_HIDDEN', '请打开 Studio 窗口');
      // Fitting changes what is on screen, so it has to come before the wait for rest; in the
      // other order, the capture could catch the device while it is still moving.
      viewport.fit();
      await waitUntilAtRest('simulator');
      const capture = await withCleanCapture('simulator', async () => {
        await twoFrames(200);
        return camera((desktop) => desktop.captureSimulatorScreenshot());
      });
      // If the call was cancelled during the capture, it ends here, before a file is saved.
      context.signal?.throwIfAborted();
      return imageResult(
        capture,
        await saveCapture(capture, 'simulator', context, '试玩截图落盘失败（不影响本次回传）'),
      );
    },
  }),
];
