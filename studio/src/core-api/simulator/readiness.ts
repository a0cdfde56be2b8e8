import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { dispatchViewSwitchViewport, getViewportTabMirror } from '#studio/state/view/requests.ts';
import {
  getSimulatorPlayerControl,
  getSimulatorViewportControl,
  type SimulatorPlayerControl,
} from '../simulatorControls.ts';
import { waitUntil } from '../waiting.ts';

const READY_TIMEOUT_MS = 15_000;
const SWITCH_TIMEOUT_MS = 1500;

function readyPlayer(): SimulatorPlayerControl | null {
  const player = getSimulatorPlayerControl();
  return player?.isReady() ? player : null;
}

/** Opens the simulator if need be, and waits until its player has the work. */
export async function ensureSimulatorReady(signal?: AbortSignal): Promise<SimulatorPlayerControl> {
  const isOnShow = () => getViewportTabMirror() === 'play';
  const switchDeadline = Date.now() + SWITCH_TIMEOUT_MS;
  // If the simulator is already shown, switching to it would reload it, and two waiting calls would restart each other.
  if (!readyPlayer() && !isOnShow()) dispatchViewSwitchViewport('play');
  // Gives up early only if the tab didn't switch. The simulator's own code loads on first use, which may take longer.
  const isOver = () => readyPlayer() !== null || (Date.now() > switchDeadline && !isOnShow());
  await waitUntil(isOver, { timeoutMs: READY_TIMEOUT_MS, everyMs: 200, signal });
  const player = readyPlayer();
  if (!player) throw new StudioApiError('SIMULATOR_NOT_READY', explainNotReady());
  return player;
}

function explainNotReady(): string {
  const tab = getViewportTabMirror();
  const facts = `viewportMounted=${getSimulatorViewportControl() !== null} playerMounted=${getSimulatorPlayerControl() !== null} storyReady=false viewportTab=${tab ?? 'unknown'}`;
  const hint =
    tab === 'play'
      ? '请确认试玩视口可见且剧情加载完成（播放器模块加载失败时会一直未就绪）；可用 simulator.getStatus 复查。'
      : `视口切换未生效（当前 ${tab ?? '未知'}）：请确认已打开作品进入工作台，且 Studio 为包含试玩导航的最新构建（必要时重启 Studio）。`;
  return `试玩沙箱未就绪（已自动打开试玩视口并等待 ${READY_TIMEOUT_MS}ms）：${facts}。${hint}`;
}
