import { camelize, type Component, computed, shallowRef } from 'vue';
import type { PlayerExtensionSnapshot, RuntimeVueViewProps } from 'vts-runtime-sdk';
import { HudStyleSchema } from '#schema';
import type { PlacedView } from '../placing.ts';
import { type Activation, Caller } from '../sdk/caller.ts';
import { interactionCommands } from '../sdk/interaction.ts';
import { memo } from '../sdk/moment.ts';
import { createNavigation } from '../sdk/navigation.ts';
import { surfaceOf } from '../surfaces.ts';
import { type MountedView, officialProps, type ViewSituation } from '../viewProps.ts';
import { startClock } from './viewClock.ts';

type Readers = { [Name in keyof RuntimeVueViewProps]-?: () => RuntimeVueViewProps[Name] };

/** Gives one view the props that it declares, and keeps them up to date. */
export async function mountView(
  activation: Activation,
  component: Component,
  placed: () => PlacedView,
  situation: ViewSituation,
): Promise<MountedView> {
  // Undeclared props would become attributes of the view's root.
  const declared = declaredProps(component);
  const isDeclared = (name: string) => declared?.includes(name) ?? true;
  // Official views don't declare the SDK, so they don't load it.
  const contexts = isDeclared('sdk') ? await import('../sdk/context.ts') : undefined;
  const { player } = activation;
  const { host } = player;
  const caller = new Caller(activation);
  const { view, extension } = placed();
  const isInteraction = view.slot === 'interaction';
  const surface = situation.mode === 'button' ? undefined : surfaceOf(placed());
  const present = player.moment().execution;
  const execution = { ...present, nodeExecutionId: situation.nodeExecutionId ?? present.nodeExecutionId };

  const snapshot = shallowRef(activation.snapshot());
  const isRetiring = () => isInteraction && player.moment().execution.nodeExecutionId !== execution.nodeExecutionId;
  caller.listen('moment', () => {
    const now = activation.snapshot();
    snapshot.value = isRetiring() ? retired(snapshot.value, now) : now;
  });

  function isRunning(): boolean {
    const top = host.surfaces.at(-1);
    if (surface) return top?.id === surface.id;
    return view.slot === 'entry' ? !top : player.isRunning && !isRetiring();
  }

  const interaction = interactionCommands(caller, isInteraction ? { placed, execution } : undefined);
  const sdk = contexts?.createContext(caller, interaction);
  // Counts a game without the right to submit its result as failed, since the story would wait for it forever.
  if (isInteraction) caller.onSubmitDenied = (refusal) => situation.onError(refusal);
  const navigation = createNavigation(caller, placed());
  const finish: RuntimeVueViewProps['finish'] = (values) => void interaction.finish(values);
  const resolveAsset = (reference: string) => activation.addressOf(reference);
  const readers: Readers = {
    sdk: () => sdk!,
    navigation: () => navigation,
    resolveAsset: () => resolveAsset,
    snapshot: () => snapshot.value,
    visible: () => situation.isVisible(),
    gameClock: memo(
      () => [],
      () => startClock(caller, isRunning, situation.onError),
    ),
    config: memo(
      () => [JSON.stringify(placed().config)],
      () => JSON.parse(JSON.stringify(placed().config), (_, value: unknown) => Object.freeze(value)),
    ),
    finish: () => (isInteraction ? finish : undefined),
    dataSource: () => (surface && snapshot.value ? player.describeStory() : undefined),
    mode: () => (view.slot === 'hudItem' ? (situation.mode ?? 'popup') : undefined),
    hudSize: () =>
      view.slot === 'hudItem' ? HudStyleSchema.parse(host.work.snapshot.main.controlLayout?.hudStyle).size : undefined,
  };

  const wanted = Object.entries(readers).filter(([name]) => isDeclared(name));
  const props = computed(() =>
    Object.fromEntries([
      ...wanted.map(([name, read]) => [name, read()]).filter(([, value]) => value !== undefined),
      ...(extension.folder ? Object.entries(officialProps(host)).filter(([name]) => isDeclared(name)) : []),
    ]),
  );
  return { component, props, release: () => caller.leave() };
}

/**
 * Keeps the last snapshot for a view whose interaction is over. A new execution would reset the game that is still on
 * the screen.
 */
function retired(last: PlayerExtensionSnapshot, { retiring }: PlayerExtensionSnapshot): PlayerExtensionSnapshot {
  return retiring && retiring.phase !== last.retiring?.phase ? { ...last, retiring } : last;
}

interface Declaring {
  props?: string[] | object;
  extends?: Declaring;
  mixins?: Declaring[];
}

/** The names of the props that a component declares. Undefined for a plain function, which takes every prop. */
function declaredProps(component: Component | Declaring): string[] | undefined {
  const { props, extends: base, mixins = [] } = component as Declaring;
  if (typeof component === 'function' && !props) return undefined;
  const own = Array.isArray(props) ? (props as string[]) : Object.keys(props ?? {});
  const inherited = [...mixins, ...(base ? [base] : [])].flatMap((other) => declaredProps(other) ?? []);
  return [...own.map((name) => camelize(name)), ...inherited];
}
