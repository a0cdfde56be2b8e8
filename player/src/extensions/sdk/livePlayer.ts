/*
 * Presents a play session as the `Player` that extensions use. Reads are computed from the
 * session's `runner` and `scenery`, and the two larger ones, `moment` and `describeStory`, are
 * cached until their inputs change. Commands check their target against the current moment or the
 * session and then pass to the session, which makes the move. In the other direction, session
 * events and watched scenery become `news`. The constructor takes the session's `follower` slot
 * and starts the watchers, and `dispose` must be called to undo both.
 */
import { watch } from 'vue';
import type { PlayerExtensionEvent, RuntimeInteractionResultValues, StoryDataSource } from 'vts-runtime-sdk';
import type { VariableValue } from '#schema';
import type { PlaySession, SessionEvent } from '../../play/playSession.ts';
import { wayOf, withProgress } from '../../story/dataSource.ts';
import { toRecord } from '../../story/progress.ts';
import type { DeclaredVariables } from '../../story/variables.ts';
import { describeSeenStory } from '../seenStory.ts';
import { describeInteraction, describeValues, describeVariables, memo, nameNode, type Values } from './moment.ts';
import { type Moment, News, type PlaybackRequest, type Player, Refusal } from './player.ts';

const TIMELINE_STATES = { scene: 'playing', interaction: 'interaction', ending: 'ending_freeze' } as const;

/** Lets extensions read and control a playing work. */
export class LivePlayer implements Player {
  readonly news = new News();
  readonly host: PlaySession;
  readonly media;
  readonly recorder;
  readonly sounds;
  readonly saves;
  readonly storage;
  readonly #releases: (() => void)[];

  constructor(session: PlaySession, storage: Player['storage']) {
    this.host = session;
    this.media = session.media;
    this.recorder = session.recorder;
    this.sounds = session.sounds;
    this.saves = session.saves;
    this.storage = storage;
    const { scenery } = session;
    const { news } = this;
    session.follower = (event) => this.#follow(event);
    // The watchers are synchronous so that each change is reported: with Vue's default flush, two
    // phase changes in one tick would be told as one. Listeners still run later, because
    // `news.tell` defers them to a microtask.
    this.#releases = [
      session.saves.subscribe(() => news.tell({ type: 'saves' })),
      watch(
        () => scenery.phase,
        (phase) => news.tell({ type: 'phase', phase }),
        { flush: 'sync' },
      ),
      watch(
        () => [scenery.phase, scenery.work, scenery.surfaces, scenery.asksToLeave, scenery.lock, scenery.stage],
        () => news.tell({ type: 'moment' }),
        { flush: 'sync' },
      ),
    ];
  }

  /**
   * The news of the moment is queued first, so subscribers to snapshots hear of the new state
   * before the event itself is told. A `variables` event is rebuilt to carry the complete set of
   * values, and other kinds of event than those named here cause only the news of the moment.
   */
  #follow(event: SessionEvent): void {
    this.news.tell({ type: 'moment' });
    const tell = (told: PlayerExtensionEvent) => this.news.tell({ type: 'event', event: told });
    if (event.type === 'variables') tell({ type: 'variables', variables: toRecord(this.host.runner.variables) });
    else if (event.type === 'scene' || event.type === 'interaction' || event.type === 'ended') tell({ ...event });
  }

  // ---- What extensions read

  get phase() {
    return this.host.scenery.phase;
  }

  get isRunning(): boolean {
    return this.host.runner.isRunning;
  }

  get isHeld(): boolean {
    return this.host.runner.lock !== undefined;
  }

  /**
   * The time within what the viewer sees as one clip. A slice that starts at 12 gives 3 when the
   * screen is at 15, and 0 when the screen is still before 12. Backgrounds and scenes without a
   * video give 0.
   */
  get videoTime(): number {
    const { runner, screen } = this.host;
    const { view } = runner;
    if (view?.kind !== 'interaction') return view?.node.scene.videoAssetId ? screen.time : 0;
    const { background } = view;
    if (background.kind === 'slice') return Math.max(0, screen.time - background.start);
    return background.kind === 'video' ? screen.time : 0;
  }

  get #values(): Values {
    const { runner, scenery } = this.host;
    // A frozen stage belongs to an interaction that is already over, so its variables are left
    // out.
    const locals = scenery.stage?.state.isFrozen ? [] : [...(scenery.stage?.mounted?.locals() ?? [])];
    // Cuts the prefix off: `local:score` becomes `score`. `setVariable` and `finish` put it back
    // when they write.
    const bare = locals.map(([name, value]) => [name.slice('local:'.length), value] as const);
    return { declared: runner.declared, variables: runner.variables, locals: Object.fromEntries(bare) };
  }

  readonly moment = memo(
    () => {
      // These inputs decide when a new moment is made; a change that shows in none of them leaves
      // the old object in place. The locals are collected anew at each read and would never be
      // identical, so they are compared as JSON text. The countdown counts only as "reached zero",
      // which keeps each tick from producing a new moment.
      const { runner, scenery } = this.host;
      const { declared, variables, locals } = this.#values;
      const place = [scenery.phase, scenery.work, scenery.stage, scenery.stage?.state.isFrozen, runner.view];
      return [...place, runner.playbackState, runner.countdown === 0, declared, variables, JSON.stringify(locals)];
    },
    (): Moment => {
      const { runner, scenery } = this.host;
      const { view, graph, origin, pendingExit } = runner;
      const values = this.#values;
      // Set only during an interaction. `scene` then names the scene that the interaction came
      // from, and otherwise the scene being shown.
      const node = view?.kind === 'interaction' ? view.node : undefined;
      // Stands in while nothing is being executed. It keeps the real session id, so a command made
      // from this snapshot still passes `expectExecution` as long as no node has started.
      const idle = { sessionId: runner.sessionId, executionRevision: 0, nodeId: null, nodeExecutionId: null };
      return {
        ready: scenery.phase !== 'package',
        playbackState: scenery.phase === 'loading' ? 'loading' : runner.playbackState,
        execution: runner.execution ?? idle,
        scene: nameNode(node ? graph.find(origin?.sceneId ?? '') : view?.node),
        currentInteraction: node
          ? {
              ...describeInteraction(graph, node, values),
              selectedOptionId: pendingExit ?? null,
              isTimedOut: runner.countdown === 0,
            }
          : null,
        retiring: this.#retiring,
        ...describeValues(values),
      };
    },
  );

  /**
   * Names the interaction that already has its result. A frozen stage still on screen comes first,
   * as `handoff_wait`; otherwise a pending exit of the current execution counts as `settling`.
   * `interactionCommands` uses this to refuse a second result.
   */
  get #retiring(): Moment['retiring'] {
    const { runner, scenery } = this.host;
    const { stage } = scenery;
    if (stage?.state.isFrozen)
      return { interactionId: stage.nodeId, nodeExecutionId: stage.key, phase: 'handoff_wait' };
    if (runner.pendingExit === undefined || !runner.execution) return null;
    const { nodeId: interactionId, nodeExecutionId } = runner.execution;
    return { interactionId, nodeExecutionId, phase: 'settling' };
  }

  /**
   * Depends on the moment alone, so the video time and elapsed time in it date from the first read
   * after the last change and don't run on between changes.
   */
  readonly describeStory = memo(
    () => [this.moment()],
    (): StoryDataSource => {
      const { runner, work } = this.host;
      const story = withProgress(describeSeenStory(work, runner.graph), wayOf(runner));
      const state = runner.view ? TIMELINE_STATES[runner.view.kind] : 'idle';
      const timeline = { ...story.timeline, state, videoRelativeTime: this.videoTime, elapsed: runner.time } as const;
      return { ...story, timeline, variables: describeVariables(this.#values) };
    },
  );

  // ---- What extensions ask for

  /** Leaves out a recording in a temporary file, which a web page can't read. */
  readonly askIntent: Player['askIntent'] = ({ audio, ...request }) =>
    this.host.askIntent({ ...request, ...(audio && 'blob' in audio && { audio }) });

  declare(variables: DeclaredVariables): void {
    this.host.runner.declare(variables);
    this.news.tell({ type: 'moment' });
  }

  setVariable(name: string, value: VariableValue): void {
    const { runner, scenery } = this.host;
    // A stage variable hides a story variable of the same name, as it does in `describeValues`.
    // The assertions hold because `locals` has entries only while a stage is mounted.
    if (Object.hasOwn(this.#values.locals, name)) scenery.stage!.mounted!.engine.setVariable(`local:${name}`, value);
    else runner.setVariable(name, value);
  }

  submit(exitId: string): void {
    // An unknown exit and a disabled one are refused alike. The message shows the exit's text, or
    // the bare id if there is no such exit.
    const option = this.moment().currentInteraction?.options.find(({ id }) => id === exitId);
    if (!option?.enabled) throw new Refusal('INVALID_TARGET', `出口「${option?.text ?? exitId}」现在不可用`);
    this.host.takeExit(exitId, 'extension');
  }

  finish(values: RuntimeInteractionResultValues): void {
    const { runner, scenery } = this.host;
    const run = runner.execution?.nodeExecutionId;
    // The stage must belong to the current execution. One left from an earlier interaction, or not
    // yet mounted, gives no engine, so values can't be written into the wrong stage.
    const engine = scenery.stage?.key === run ? scenery.stage?.mounted?.engine : undefined;
    if (!engine) throw new Refusal('NOT_READY', '互动还没有出现在画面上');
    for (const [name, value] of Object.entries(values)) engine.setVariable(`local:${name}`, value);
    // The stage may react to the values by taking an exit itself.
    if (runner.execution?.nodeExecutionId !== run || runner.pendingExit !== undefined) return;
    // Read only after the values are written, since they can change which exits are enabled. With
    // several enabled, the first in the node's order is taken.
    const exit = this.moment().currentInteraction?.options.find(({ enabled }) => enabled);
    if (!exit) throw new Refusal('INVALID_TARGET', '没有一个出口的条件成立');
    this.submit(exit.id);
  }

  goTo(nodeId: string, way: 'jump' | 'rewind'): void {
    const { host } = this;
    // A node that can be rewound to is always reached by rewinding, even when a jump was asked
    // for. Only `jump` may go to other nodes.
    if (host.runner.journey.canRewindTo(nodeId)) host.moves.rewind(nodeId);
    else if (way === 'jump') host.moves.jump(nodeId);
    else throw new Refusal('INVALID_TARGET', `节点「${nodeId}」还没有走到过`);
  }

  restart(): void {
    this.host.moves.restart();
  }

  createSave(label?: string) {
    const save = this.host.moves.createSave(label);
    if (!save) throw new Refusal('NOT_READY', '故事开始之前和结局之后没有可以保存的位置');
    return save;
  }

  openPlayback(request: PlaybackRequest): void {
    const { start, saveId = '' } = request;
    // The save is looked up before the session is touched, so a bad id leaves the current play as
    // it was.
    if (start === 'load' && !this.host.saves.find(saveId))
      throw new Refusal('INVALID_TARGET', `找不到存档「${saveId}」`);
    this.host.openPlayback(request);
  }

  openEntry(): void {
    this.host.openEntry();
  }

  leave(): void {
    this.host.leave();
  }

  dispose(): void {
    // Gives up the follower slot first, so the session no longer reports here while the watchers
    // and the saves subscription are released.
    this.host.follower = undefined;
    for (const release of this.#releases) release();
  }
}
