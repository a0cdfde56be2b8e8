/** Builds the `sdk` of one caller. */
import type { PlayerExtensionContext as Context } from 'vts-runtime-sdk';
import { loadAsset } from './assetLoads.ts';
import type { Caller } from './caller.ts';
import { storyCommands, variableCommands } from './commands.ts';
import { interactionCommands } from './interaction.ts';
import { Refusal } from './player.ts';
import { chartFunctions } from './starChart.ts';

/**
 * Nearly every member is a closure that goes back to `caller` when it is used, so an `sdk` object
 * kept for long still meets the checks of the moment. A mounted view can pass its own
 * `interaction`, bound to its execution; otherwise the default follows the current one.
 */
export function createContext(caller: Caller, interaction = interactionCommands(caller)): Context {
  const { activation } = caller;
  const story = storyCommands(caller);
  const getSnapshot = () => {
    caller.reach();
    return activation.snapshot();
  };
  return {
    getSnapshot,
    subscribe(listener) {
      // The listener gets the present snapshot at once. Later news of a moment reaches it only if
      // the snapshot is a different object from the one last told, so news without a change stays
      // silent.
      let told = getSnapshot();
      listener(told);
      return caller.listen('moment', () => {
        if (told !== activation.snapshot()) listener((told = activation.snapshot()));
      });
    },
    events: { subscribe: (listener) => caller.listen('event', ({ event }) => listener(event)) },
    variables: variableCommands(caller),
    media: media(caller),
    storage: {
      ...store(caller, activation.extension.id),
      shared: {
        ...store(caller, 'shared', (key) => activation.player.news.tell({ type: 'shared', key })),
        // Listeners learn only which key was written or removed, and must read the value
        // themselves.
        subscribe: (listener) => caller.listen('shared', ({ key }) => listener(key)),
      },
    },
    audio: audio(caller),
    ai: { intent: async (request) => caller.reach('voice.transcribe').askIntent(request) },
    assets: { url: (reference) => activation.addressOf(reference), load: (reference) => loadAsset(caller, reference) },
    interaction,
    story,
    starchart: {
      ...chartFunctions(() => activation.player.host.work.snapshot.variables.starMap),
      // This form takes no expected execution from the extension, so it supplies the one in the
      // present snapshot to meet the check in `rewind`.
      rewindTo: (nodeId, chapterIndex) => story.rewind(nodeId, getSnapshot().execution, chapterIndex),
    },
    phase: {
      get: () => caller.reach().phase,
      subscribe: (listener) => caller.listen('phase', ({ phase }) => listener(phase)),
    },
    work: {
      get() {
        const { bundleId, title, screenOrientation, gameCoverAssetId } = caller.reach().host.work.snapshot.main.meta;
        // Any orientation other than `landscape`, including a missing one, counts as vertical.
        const orientation = screenOrientation === 'landscape' ? 'horizontal' : 'vertical';
        return { id: bundleId, title, orientation, coverRef: gameCoverAssetId };
      },
    },
    saves: saves(caller),
    lifecycle: {
      signal: activation.signal,
      onDispose(cleanup) {
        // A cleanup handed in after the activation has ended runs at once instead of joining the
        // set.
        if (activation.isOver) void activation.attempt(cleanup);
        else activation.cleanups.add(cleanup);
        // Withdraws the cleanup without running it. Calling this more than once does no harm.
        return () => void activation.cleanups.delete(cleanup);
      },
    },
  };
}

function media(caller: Caller): Context['media'] {
  // Asks for the right at each use, not once when the object is built. Reading through `get` below
  // doesn't ask for `media.control`.
  const control = () => caller.engine('media.control').media;
  const music = (name: 'bgm' | 'zoneMusic'): Context['media']['bgm'] => ({
    play: () => control()[name].play(),
    pause: () => control()[name].pause(),
    setVolume: (volume) => control()[name].setVolume(volume),
    setMuted: (muted) => control()[name].setMuted(muted),
  });
  return {
    get: () => caller.engine().media.get(),
    setBgmVolume: (volume) => control().setBgmVolume(volume),
    setUserPlaybackRate: (rate) => control().setUserPlaybackRate(rate),
    video: {
      seek: (seconds) => control().video.seek(seconds),
      play: () => control().video.play(),
      pause: () => control().video.pause(),
      setVolume: (volume) => control().video.setVolume(volume),
      setMuted: (muted) => control().video.setMuted(muted),
    },
    bgm: music('bgm'),
    zoneMusic: music('zoneMusic'),
  };
}

function audio(caller: Caller): Context['audio'] {
  const { activation } = caller;
  // A reference that yields no address is used as it stands.
  const addressOf = (reference: string) => activation.addressOf(reference) || reference;
  const recorder = () => caller.reach('media.capture').recorder;
  // Closes the microphone when the extension is released.
  const cancel = () => activation.player.recorder.cancel();
  return {
    playSound: (reference, options) =>
      caller.reach('media.control').sounds.playOnce(addressOf(reference), options?.volume),
    preload: (references) => caller.reach().sounds.preload(references.map(addressOf)),
    capture: {
      permission: async () => recorder().permission(),
      async start() {
        const started = recorder().start();
        // The cleanup is added without waiting for the start to settle, so a release in the
        // meantime still cancels the recorder. It isn't added if the right is refused, and since
        // the set holds one shared function, starting twice adds it once.
        activation.cleanups.add(cancel);
        return started;
      },
      async stop() {
        // Taken out before stopping, so that a later release doesn't cancel a recording that the
        // extension has already ended.
        activation.cleanups.delete(cancel);
        return recorder().stop();
      },
      cancel() {
        activation.cleanups.delete(cancel);
        recorder().cancel();
      },
      onLevels: (listener) => caller.subscribe((tell) => recorder().onLevels(tell), listener),
    },
  };
}

/** Stores values in the page's storage, apart from the saves: one record for each work and owner. */
function store(caller: Caller, owner: string, onWrite?: (key: string) => void): Omit<Context['storage'], 'shared'> {
  // The scope of the work and the owner form the key. Extensions of the same work that use the
  // owner `shared` therefore read and write one record.
  const place = () => `vts_player_ext:${caller.activation.player.host.work.scope}:${owner}`;
  // A record that is absent gives an empty map. One that can't be parsed gives a warning and an
  // empty map, and the next write then replaces it.
  const read = (): Map<string, string> => {
    const { storage } = caller.reach();
    try {
      return new Map(Object.entries(JSON.parse(storage.getItem(place()) ?? '{}') as Record<string, string>));
    } catch (error) {
      console.warn(`扩展存储 ${place()} 无法读取，按空处理：`, error);
      return new Map();
    }
  };
  // Rewrites the whole record for each change: it reads all values, changes one and stores them
  // again. `onWrite` comes last, so nobody is told of a write when `setItem` throws, for instance
  // because the storage is full.
  const write = (key: string, change: (values: Map<string, string>) => unknown) => {
    const { storage } = caller.reach('storage.project');
    const values = read();
    change(values);
    storage.setItem(place(), JSON.stringify(Object.fromEntries(values)));
    onWrite?.(key);
  };
  return {
    get: (key) => read().get(key) ?? null,
    // Values are kept as text: the number 5 is read back as `"5"`.
    set: (key, value) => write(key, (values) => values.set(key, String(value))),
    remove: (key) => write(key, (values) => values.delete(key)),
  };
}

function saves(caller: Caller): Context['saves'] {
  const list = () => caller.reach().saves.list();
  // Asks for the right first and then looks for the save, so a caller without the right can't
  // learn from the refusal whether an id exists.
  const holding = (saveId: string) => {
    const { saves: kept } = caller.reach('save.manage');
    if (!list().some(({ id }) => id === saveId)) throw new Refusal('INVALID_TARGET', `找不到存档「${saveId}」`);
    return kept;
  };
  return {
    list,
    // Gives the first entry in the order that `list` returns, or null when there are no saves.
    latest: () => list()[0] ?? null,
    subscribe: (listener) => caller.listen('saves', () => listener(list())),
    remove: (saveId) => holding(saveId).remove(saveId),
    rename: (saveId, label) => holding(saveId).rename(saveId, String(label)),
    create: (label) => caller.engine('save.manage').createSave(label),
  };
}
