/*
 * Keeps the code of extensions running, from loading to release. `RunningExtensions` holds the
 * instances by edition: `follow` brings the ordinary ones in line with a plan, while `instanceOf`
 * creates an instance at the first request. An `Instance` starts to load in its constructor, and
 * `mount` waits for `ready` before it looks up a component. Ordinary extensions are also
 * activated, and their views are drawn by the Vue copy that their code got.
 */
import type { Component } from 'vue';
import type { PlayerExtensionContext, RuntimeVueExtension } from 'vts-runtime-sdk';
import type { ExtensionPlan } from '#core';
import { insist } from '../host/insist.ts';
import { type Framework, inOwnApp } from './frames/ownApp.ts';
import { mountView } from './frames/mountView.ts';
import { loadOfficialCode } from './officialCode.ts';
import { type Extension, listExtensions, type PlacedView } from './placing.ts';
import { Activation, Caller } from './sdk/caller.ts';
import type { Player } from './sdk/player.ts';
import type { MountedView, ViewSituation } from './viewProps.ts';

/**
 * How long `activate` may hold back the extension's views. Running over ends only the waiting, not
 * the activation.
 */
const ACTIVATE_WAIT_MS = 3000;

type OnFailure = (edition: string, error: unknown) => void;

/** Loads what ordinary extensions need, such as a complete Vue: the page's own holds only what the page uses. */
const loadGround = () =>
  insist(() =>
    Promise.all([
      import('vue/dist/vue.runtime.esm-browser.prod.js'),
      import('./artifact.ts'),
      import('./sdk/context.ts'),
    ]),
  );

/** One edition of an extension, from the loading of its code to its release. */
class Instance {
  readonly activation: Activation;
  /** Fulfilled once the extension's views may be mounted. */
  readonly ready: Promise<void>;
  #views: Record<string, Component> = {};
  /**
   * Set for ordinary extensions only, which is how `mount` knows that a view needs an app of its
   * own.
   */
  #framework: Framework | undefined;
  #deactivate: (() => void) | undefined;

  constructor(extension: Extension, player: Player, onFailure: OnFailure) {
    this.activation = new Activation(extension, player);
    // Failures after the release are dropped, since nothing waits for that edition any more.
    const fail = (error: unknown) => !this.activation.signal.aborted && onFailure(extension.edition, error);
    this.ready = extension.folder ? this.#loadOfficial(extension.folder) : this.#loadOrdinary(fail);
    // `ready` itself stays rejected, so `mount` throws as well. An official extension's failure
    // shows only there.
    if (!extension.folder) this.ready.catch(fail);
  }

  async #loadOfficial(folder: string): Promise<void> {
    this.#views = (await loadOfficialCode(folder)).views;
  }

  async #loadOrdinary(onLateFailure: (error: unknown) => void): Promise<void> {
    const { activation } = this;
    const [framework, { loadArtifact }, { createContext }] = await loadGround();
    // Released while loading: no code is run, and without any views a waiting `mount` throws.
    if (activation.signal.aborted) return;
    const { code, removeStyle } = loadArtifact(activation.extension.artifact!, framework, (id) =>
      activation.addressOf(id),
    );
    const sdk = createContext(new Caller(activation));
    this.#framework = framework;
    this.#views = Object.fromEntries(code.views.map(({ id, component }) => [id, component as Component]));
    // Set before the activation, so that a release in the middle of it still deactivates the code
    // and removes its style.
    this.#deactivate = () => {
      void activation.attempt(() => code.deactivate?.(sdk));
      removeStyle();
    };
    await this.#activate(code, sdk, onLateFailure);
  }

  async #activate(code: RuntimeVueExtension, sdk: PlayerExtensionContext, onLateFailure: (error: unknown) => void) {
    // If `activate` throws at once, this async method rejects just as it does for a rejected
    // promise.
    const activated = Promise.resolve(code.activate(sdk));
    let timer: ReturnType<typeof setTimeout> | undefined;
    const impatience = new Promise<void>((resolve) => {
      timer = setTimeout(() => {
        console.warn(`扩展 ${code.id} 的 activate 在 ${ACTIVATE_WAIT_MS / 1000} 秒内没有完成，不再等待`);
        // `ready` is fulfilled by then, so a later rejection can't travel through it and goes to
        // the failure callback instead.
        activated.catch(onLateFailure);
        resolve();
      }, ACTIVATE_WAIT_MS);
    });
    // Clearing the timer keeps a finished activation from being warned about. A failure within the
    // time limit rejects here and leaves `isActivating` true.
    await Promise.race([activated, impatience]).finally(() => clearTimeout(timer));
    this.activation.isActivating = false;
  }

  async mount(viewId: string, placed: () => PlacedView, situation: ViewSituation): Promise<MountedView> {
    await this.ready;
    // The own-property check keeps an id such as 'toString' from finding an inherited function.
    const component = Object.hasOwn(this.#views, viewId) && this.#views[viewId];
    if (!component) throw new Error(`扩展的代码里没有视图「${viewId}」`);
    const view = await mountView(this.activation, component, placed, situation);
    const framework = this.#framework;
    // The props still come from `mountView`, which read the declarations of the inner component;
    // the wrapper passes them on.
    return framework ? { ...view, component: inOwnApp(framework, component, situation.onError) } : view;
  }

  release(): void {
    // `end` marks the activation as over only after this callback, so `deactivate` can still reach
    // the player through its SDK when it is called.
    this.activation.end(() => this.#deactivate?.());
  }
}

/** The extensions that are loaded, one instance of each. */
export class RunningExtensions {
  readonly #player: Player;
  readonly #onFailure: OnFailure;
  readonly #instances = new Map<string, Instance>();
  #plan: ExtensionPlan | undefined;

  constructor(player: Player, onFailure: OnFailure) {
    this.#player = player;
    this.#onFailure = onFailure;
  }

  /**
   * Loads the plan's ordinary extensions, and releases those that it no longer has. An extension whose code hasn't
   * changed runs on.
   */
  async follow(plan: ExtensionPlan): Promise<void> {
    this.#plan = plan;
    if (plan.ordinary.length > 0) await loadGround();
    // An edit may have changed the plan meanwhile.
    const wanted = listExtensions(this.#plan);
    for (const [edition, instance] of this.#instances) {
      const { folder } = instance.activation.extension;
      // Official instances stay until `dispose`, whatever the plan holds.
      if (folder || wanted.some((extension) => extension.edition === edition)) continue;
      instance.release();
      this.#instances.delete(edition);
    }
    const ordinary = wanted.filter(({ artifact }) => artifact);
    // One extension's failure neither rejects `follow` nor cuts short the wait for the others.
    await Promise.allSettled(ordinary.map((extension) => this.instanceOf(extension).ready));
  }

  /**
   * A failed ordinary instance stays in the map, so its edition isn't loaded again while the plan
   * keeps it.
   */
  instanceOf(extension: Extension): Instance {
    const instance = this.#instances.get(extension.edition) ?? new Instance(extension, this.#player, this.#onFailure);
    // The same edition may come with new bindings or settings, which the running activation has to
    // see.
    instance.activation.extension = extension;
    this.#instances.set(extension.edition, instance);
    // An official extension whose file did not arrive is asked for again the next time.
    if (extension.folder) instance.ready.catch(() => this.#instances.delete(extension.edition));
    return instance;
  }

  dispose(): void {
    // The instances go before the player, which their cleanups and `deactivate` may still use.
    for (const instance of this.#instances.values()) instance.release();
    this.#instances.clear();
    this.#player.dispose();
  }
}
