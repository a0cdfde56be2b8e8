/**
 * The callers of the player: an `Activation` for each running extension, and a `Caller` for the extension's own code
 * and for each mounted view.
 */
import type { ExtensionRelease, PlayerExtensionSnapshot } from 'vts-runtime-sdk';
import {
  findAssetAddress,
  findAssetInAnyTree,
  logicalAssetPath,
  type PloqExtensionCapability,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import { type Extension, ordinaryExtension } from '../placing.ts';
import { memo } from './moment.ts';
import { type Player, type PlayerNews, Refusal } from './player.ts';

let activations = 0;

const handedOut = new WeakMap<PloqSnapshot, Set<string | undefined>>();

/**
 * Whether the SDK names this asset to extensions, as it does films and music. They may load it even if the work's
 * resources don't list it.
 */
function isHandedOut(snapshot: PloqSnapshot, reference: string): boolean {
  if (!handedOut.has(snapshot)) {
    const { main, chapters } = snapshot;
    const scenes = chapters.flatMap((chapter) => chapter.scenes);
    const interactions = chapters.flatMap((chapter) => chapter.interactions);
    const references = [
      main.meta.gameCoverAssetId,
      ...scenes.map(({ coverAssetId }) => coverAssetId),
      ...[...scenes, ...interactions].flatMap(({ videoAssetId, zoneMusic }) => [videoAssetId, zoneMusic?.audioAssetId]),
      ...[...main.themes, ...interactions].map(({ bgm }) => bgm?.audioAssetId),
    ];
    handedOut.set(snapshot, new Set(references));
  }
  return handedOut.get(snapshot)!.has(reference);
}

/** Whether the author has chosen this file of the project in the extension's settings. */
function isChosen(artifact: PloqRuntimeExtension, reference: string): boolean {
  const { configSchema, viewConfigSchemas = { '': configSchema }, viewConfigs, bindings } = artifact;
  const schemas = Object.values(viewConfigSchemas);
  const isChoice = (key: string) =>
    schemas.some(({ [key]: field }) => field?.type === 'asset' && field.default !== reference);
  const configs = [...bindings.map(({ config }) => config), ...Object.values(viewConfigs)];
  return configs.some((config) => Object.entries(config).some(([key, value]) => value === reference && isChoice(key)));
}

export class Activation {
  /** The extension as the work has it now: an edit may change its rights and assets. */
  extension: Extension;
  readonly player: Player;
  isActivating = true;
  isOver = false;
  /** The full names of the variables that the extension has registered. */
  readonly registered = new Set<string>();
  /** Functions that run when the extension is released, before its `deactivate`. */
  readonly cleanups = new Set<() => unknown>();
  readonly #id = `activation-${++activations}`;
  readonly #life = new AbortController();

  constructor(extension: Extension, player: Player) {
    this.extension = extension;
    this.player = player;
  }

  get signal(): AbortSignal {
    return this.#life.signal;
  }

  /** A copy of the snapshot for this extension, so that its views can't change the player's own. */
  readonly snapshot = memo(
    () => [this.player.moment()],
    (): PlayerExtensionSnapshot => {
      const moment = this.player.moment();
      const owner = { extensionId: this.extension.id, sessionId: moment.execution.sessionId, activationId: this.#id };
      return JSON.parse(JSON.stringify({ ...moment, owner })) as PlayerExtensionSnapshot;
    },
  );

  /**
   * The address of a file of the extension or of an asset of the work; empty if an ordinary extension may not load it.
   */
  addressOf(reference: string): string {
    if (typeof reference !== 'string' || !reference) return '';
    const { snapshot } = this.player.host.work;
    const { resources, runtimeExtensions } = snapshot;
    const { id, edition } = this.extension;
    // After an edit, a view gets its new settings before `extension` is replaced, so the work's latest record counts.
    const latest = runtimeExtensions?.find((record) => record.id === id);
    const artifact = latest && ordinaryExtension(latest).edition === edition ? latest : this.extension.artifact;
    if (!artifact || isHandedOut(snapshot, reference)) return findAssetAddress(resources, reference);
    const isOwn = Object.hasOwn(artifact.assets, reference);
    const assetId = isOwn ? artifact.assets[reference]! : reference;
    const isKnown =
      findAssetInAnyTree(resources, logicalAssetPath(assetId)) || (!isOwn && isChosen(artifact, reference));
    if (!isKnown) return '';
    const address = findAssetAddress(resources, assetId);
    return address === assetId ? '' : address;
  }

  report(error: unknown): void {
    console.error(`扩展 ${this.extension.id} 出错：`, error);
    this.player.host.tellFailure?.(this.extension.id, error);
  }

  /** Runs code of the extension. An error is reported, and stops nothing else. */
  async attempt(run: () => unknown): Promise<void> {
    try {
      await run();
    } catch (error) {
      this.report(error);
    }
  }

  end(deactivate: () => void): void {
    this.#life.abort();
    for (const cleanup of this.cleanups) void this.attempt(cleanup);
    deactivate();
    this.isOver = true;
  }
}

export class Caller {
  readonly activation: Activation;
  /** Called when the extension submits an interaction without the right to do so. */
  onSubmitDenied: ((refusal: Refusal) => void) | undefined;
  readonly #releases = new Set<ExtensionRelease>();
  readonly #life = new AbortController();
  #isGone = false;

  constructor(activation: Activation) {
    this.activation = activation;
    activation.cleanups.add(this.#releaseAll);
  }

  /** Aborted when the view is unmounted or the extension released. */
  get signal(): AbortSignal {
    return this.#life.signal;
  }

  readonly #releaseAll = (): void => {
    this.#life.abort();
    for (const release of this.#releases) release();
  };

  /** Returns the player. Throws if the extension was released, or lacks the right. */
  reach(right?: PloqExtensionCapability | 'voice.transcribe'): Player {
    const { extension, isOver, player } = this.activation;
    if (isOver) throw new Refusal('STALE_INSTANCE', '扩展已被卸载或替换');
    if (right && !extension.capabilities.includes(right)) {
      const refusal = new Refusal('CAPABILITY_DENIED', `扩展 ${extension.id} 没有声明能力 ${right}`);
      if (right === 'interaction.submit') this.onSubmitDenied?.(refusal);
      throw refusal;
    }
    return player;
  }

  /** Returns the player for calls that need a loaded story. */
  engine(right?: PloqExtensionCapability): Player {
    const player = this.reach(right);
    if (player.phase === 'package' || player.phase === 'entry') throw new Refusal('NOT_READY', '故事还没有装载');
    return player;
  }

  /** Returns the player for commands that change the story. Throws if the view that calls was unmounted. */
  command(right: PloqExtensionCapability): Player {
    const player = this.engine(right);
    if (this.#isGone) throw new Refusal('STALE_INSTANCE', '发出命令的视图已经关闭');
    return player;
  }

  /** A subscription ends with its caller, or with the first failure of its listener. */
  subscribe<T>(start: (tell: (value: T) => void) => ExtensionRelease, listener: (value: T) => void): ExtensionRelease {
    this.reach();
    const stop = start((value) => {
      try {
        listener(value);
      } catch (error) {
        release();
        this.activation.report(error);
      }
    });
    const release = () => {
      this.#releases.delete(release);
      stop();
    };
    this.#releases.add(release);
    if (this.#isGone) release();
    return release;
  }

  listen<Type extends PlayerNews['type']>(type: Type, listener: (news: PlayerNews & { type: Type }) => void) {
    return this.subscribe<PlayerNews>(
      (tell) => this.activation.player.news.listen(tell),
      (news) => news.type === type && listener(news as PlayerNews & { type: Type }),
    );
  }

  /** Ends subscriptions and loads when the view is unmounted. */
  leave(): void {
    this.#isGone = true;
    this.#releaseAll();
    this.activation.cleanups.delete(this.#releaseAll);
  }
}
