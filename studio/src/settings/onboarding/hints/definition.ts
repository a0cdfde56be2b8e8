import type { PloqSnapshot } from '#schema';

/** What the author sees and has done. An absent flag counts as false. */
export interface HintContext {
  /** Null on the start page. */
  snapshot?: PloqSnapshot | null;
  selectedNodeId?: string | null;
  selectedNodeType?: string | null;
  /** The panel that the left sidebar shows. */
  activeSidebarTab?: string | null;
  /** Whether the right sidebar shows the agent's panel. */
  isAgentPanelShown?: boolean;
  viewportTab?: string | null;
  isAgentImageCapabilityNoticeVisible?: boolean;
  hasSeenStageContextLabel?: boolean;
  isSimulatorOpen?: boolean;
  isModalOpen?: boolean;
  isInteracting?: boolean;
  customData?: Readonly<Record<string, boolean>>;
}

/** Runs on every change of the context, so it must be cheap. */
export type HintTest = (context: HintContext) => boolean;

export type HintPlacement = 'top' | 'bottom' | 'left' | 'right';

export interface HintDefinition {
  id: string;
  /** The studio version that brought the hint. */
  introducedIn: string;
  /** Only bubbles are shown by the scheduler; the others belong to their own views. */
  kind: 'bubble' | 'checklist' | 'empty';
  /**
   * "firstRun" hints teach the basics and are offered to every user. "everyone" hints are news: they are offered if
   * they are newer than the user's `baselineAppVersion`.
   */
  audience: 'firstRun' | 'everyone';
  /** Users who have done the hint with this id are offered this one, even if it is no news. */
  follows?: string;
  /** The `data-hint-anchor` of the element that the bubble points at. */
  anchor?: string;
  placement?: HintPlacement;
  priority: number;
  /** How often the hint can be closed with its close button before it never comes back; 1 when absent. */
  maxShows?: number;
  titleKey: string;
  bodyKey: string;
  when: HintTest;
  /** Whether the author has done what the hint teaches. */
  isDone: HintTest;
}

type Defaulted = 'kind' | 'audience' | 'titleKey' | 'bodyKey';

/** Fills in what most hints have in common: a bubble for everyone, with its texts under `onboarding.<texts>`. */
export function defineHint({
  texts,
  ...hint
}: Omit<HintDefinition, Defaulted> &
  Partial<Pick<HintDefinition, 'kind' | 'audience'>> & {
    texts: string | [titleKey: string, bodyKey: string];
  }): HintDefinition {
  const [titleKey, bodyKey] = Array.isArray(texts) ? texts : [`onboarding.${texts}.title`, `onboarding.${texts}.desc`];
  return { kind: 'bubble', audience: 'everyone', titleKey, bodyKey, ...hint };
}

export const flag =
  (name: string): HintTest =>
  ({ customData }) =>
    customData?.[name] === true;

export const not =
  (test: HintTest): HintTest =>
  (context) =>
    !test(context);

export const all =
  (...tests: HintTest[]): HintTest =>
  (context) =>
    tests.every((test) => test(context));

export const onTab =
  (tab: string): HintTest =>
  ({ viewportTab }) =>
    viewportTab === tab;

export const inPanel =
  (panelId: string): HintTest =>
  ({ activeSidebarTab }) =>
    activeSidebarTab === panelId;

export const hasWork: HintTest = ({ snapshot }) => Boolean(snapshot);
