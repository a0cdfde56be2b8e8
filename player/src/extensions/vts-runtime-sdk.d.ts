// What the Vantoro player offers to runtime extensions. The studio writes this file: what is changed in it may be lost.
// Import from it with `import type` only: the module does not exist at run time.

declare module 'vts-runtime-sdk' {
  // ---- Values and execution

  /** Commands that change the story carry the identity they expect. Read it before any asynchronous work. */
  export interface RuntimeExecutionIdentity {
    readonly sessionId: string;
    readonly executionRevision: number;
    /** The node that executes now. */
    readonly nodeId: string | null;
    /** Differs each time that node is entered. */
    readonly nodeExecutionId: string | null;
  }

  export type RuntimeVariableValue = number | boolean | string;

  /** "authorization-pending": not done yet. It is carried out once the unlock is confirmed, and dropped otherwise. */
  export type CommandOutcome = 'accepted' | 'authorization-pending';

  /** Ends a subscription. */
  export type ExtensionRelease = () => void;
  export type ExtensionCleanup = () => void;

  /** Always in this order. In "entry" the engine is not loaded, and calls that need it throw "NOT_READY". */
  export type PlayerGamePhase = 'package' | 'entry' | 'loading' | 'playing';

  export type PlayerExtensionEvent =
    | { readonly type: 'scene'; readonly sceneId: string }
    /** An empty id: the interaction was left. */
    | { readonly type: 'interaction'; readonly interactionId: string }
    | { readonly type: 'variables'; readonly variables: Readonly<Record<string, RuntimeVariableValue>> }
    | { readonly type: 'ended'; readonly outcome: 'completion' | 'failure' };

  /** A number or a prop of the extension's own. */
  export type ExtensionVariableDecl =
    | {
        readonly kind?: 'story';
        readonly name: string;
        readonly displayName?: string;
        readonly description?: string;
        readonly initialValue?: number;
        readonly min?: number;
        readonly max?: number;
      }
    | {
        readonly kind: 'prop';
        readonly name: string;
        readonly displayName?: string;
        readonly description?: string;
        readonly defaultValue?: boolean;
      };

  /** Submits an exit of the interaction that ran when the command was captured, and of no other. */
  export interface PlayerExtensionInteractionCommand {
    readonly submit: (exitId: string) => CommandOutcome;
  }

  export interface PlayerWorkDescriptor {
    readonly id: string;
    readonly title: string;
    readonly orientation: 'horizontal' | 'vertical';
    /** For `resolveAsset`; empty without a cover. */
    readonly coverRef: string;
  }

  export interface PlayerSaveSummary {
    readonly id: string;
    readonly label: string;
    /** An ISO 8601 time. */
    readonly savedAt: string;
    readonly chapterIndex: number;
    readonly sceneId: string;
    readonly isAuto: boolean;
  }

  // ---- The snapshot

  export interface PlayerExtensionSnapshot {
    readonly ready: boolean;
    /** For instance "playing", "waiting_interaction", or "interrupted" under an open surface other than a drawer. */
    readonly playbackState: string;
    readonly execution: RuntimeExecutionIdentity;
    /** Whose snapshot this is. */
    readonly owner: { readonly extensionId: string; readonly sessionId: string; readonly activationId: string };
    readonly scene: { readonly id: string; readonly label: string } | null;
    readonly currentInteraction: {
      readonly id: string;
      readonly label: string;
      readonly selectedOptionId: string | null;
      readonly isTimedOut: boolean;
      readonly timeoutSeconds: number | null;
      readonly transitionTiming: string | null;
      /** The choices with their conditions, effects and destinations. */
      readonly options: readonly {
        readonly id: string;
        readonly text: string;
        readonly enabled: boolean;
        readonly requiredConditions: readonly {
          readonly variableName: string;
          readonly operator: string;
          readonly value: RuntimeVariableValue;
        }[];
        readonly variableEffects: readonly {
          readonly variableName: string;
          readonly operator: string;
          readonly value: RuntimeVariableValue;
        }[];
        readonly target: { readonly id: string; readonly label: string } | null;
      }[];
      /** Where a time-out leads. */
      readonly timeoutTarget: { readonly id: string; readonly label: string } | null;
    } | null;
    /** The interaction being handed over: already settled, its view frozen on its last frame. */
    readonly retiring: {
      readonly interactionId: string;
      readonly nodeExecutionId: string | null;
      readonly phase: 'settling' | 'handoff_wait';
    } | null;
    /** Story variables by name, props by id, and the temporary variables of the current interaction by name. */
    readonly variables: Readonly<Record<string, RuntimeVariableValue>>;
    /** Numeric story variables and props, those registered by extensions included. */
    readonly variableDeclarations: readonly {
      readonly name: string;
      readonly displayName: string;
      readonly kind: 'story' | 'prop';
      readonly initialValue: RuntimeVariableValue;
      readonly min: number | null;
      readonly max: number | null;
      readonly description: string;
    }[];
  }

  // ---- Audio, recognition and media

  /** A finished recording, in memory or as a temporary file. */
  export type ExtensionRecordedAudio =
    | { readonly blob: Blob; readonly mimeType?: string }
    | { readonly tempFilePath: string; readonly mimeType?: string };

  export type ExtensionRecordingPermission = 'granted' | 'denied' | 'prompt' | 'unsupported';

  /** A choice to match, and its wording. */
  export interface ExtensionIntentCandidate {
    readonly id: string;
    readonly text?: string;
  }

  export interface ExtensionIntentResult {
    readonly optionId: string | null;
    readonly confidence: number;
    readonly transcription?: string;
    /** Set when no valid result was obtained: fall back to a way of your own. */
    readonly failure?: 'timeout' | 'credits' | 'network' | 'server';
    readonly reason?: string;
  }

  export interface PlayerExtensionMediaState {
    /** Of the global background music, 0 to 1. */
    readonly bgmVolume: number;
    /** The effective rate. */
    readonly playbackRate: number;
    /** The user's base rate. */
    readonly userPlaybackRate: number;
    readonly playbackState: string;
    readonly video: {
      readonly sceneId: string | null;
      readonly assetRef: string | null;
      readonly currentTime: number;
      readonly duration: number;
      readonly paused: boolean;
      readonly muted: boolean;
      readonly volume: number;
    };
    readonly bgm: {
      readonly assetRef: string | null;
      readonly playing: boolean;
      readonly volume: number;
      readonly muted: boolean;
    };
    readonly zoneMusic: PlayerExtensionMediaState['bgm'];
  }

  // ---- The context

  /**
   * Handed to `activate` and `deactivate` and, as `sdk`, to every view. Commands fail at once, with an error whose `code`
   * is "NOT_READY", "CAPABILITY_DENIED", "STALE_INSTANCE", "INVALID_TARGET" or "ALREADY_SUBMITTED". The capabilities
   * named below are asked for in the manifest.
   */
  export interface PlayerExtensionContext {
    readonly getSnapshot: () => PlayerExtensionSnapshot;
    /** Delivers at once; a throw then rejects the subscription. A later throw ends only this subscription. */
    readonly subscribe: (listener: (snapshot: PlayerExtensionSnapshot) => void) => ExtensionRelease;
    readonly events: {
      readonly subscribe: (listener: (event: PlayerExtensionEvent) => void) => ExtensionRelease;
    };
    readonly variables: {
      readonly get: (name: string) => RuntimeVariableValue | undefined;
      /** Needs "variables.write". */
      readonly set: (name: string, value: RuntimeVariableValue, expected: RuntimeExecutionIdentity) => void;
      /**
       * Declares variables of the extension's own, which are limited, saved and rewound like the work's. Only before
       * playback starts; what is declared already stays as it is. They are kept as "ext:{extension id}:{name}", and
       * this extension may use the short name.
       */
      readonly register: (declarations: readonly ExtensionVariableDecl[]) => void;
    };
    /** Every write needs "media.control". */
    readonly media: {
      readonly get: () => PlayerExtensionMediaState;
      /** 0 to 1, clamped. */
      readonly setBgmVolume: (volume: number) => void;
      /** 0.25 to 16. False, and no effect, while a handle's slice is locked. */
      readonly setUserPlaybackRate: (rate: number) => boolean;
      readonly video: {
        /** Within the current video, without moving the story. False while a slice is locked or an unlock is awaited. */
        readonly seek: (seconds: number) => boolean;
        readonly play: () => boolean;
        readonly pause: () => void;
        readonly setVolume: (volume: number) => void;
        readonly setMuted: (muted: boolean) => void;
      };
      readonly bgm: {
        readonly play: () => void;
        readonly pause: () => void;
        readonly setVolume: (volume: number) => void;
        readonly setMuted: (muted: boolean) => void;
      };
      readonly zoneMusic: PlayerExtensionContext['media']['bgm'];
    };
    /** The extension's own texts for this work. Loading and rewinding leave them alone. Writes need "storage.project". */
    readonly storage: {
      readonly get: (key: string) => string | null;
      readonly set: (key: string, value: string) => void;
      readonly remove: (key: string) => void;
      /** One store for all extensions of the work. What must follow a rewind belongs in registered variables. */
      readonly shared: {
        readonly get: (key: string) => string | null;
        readonly set: (key: string, value: string) => void;
        readonly remove: (key: string) => void;
        /** Told of every write by any extension. */
        readonly subscribe: (listener: (key: string) => void) => ExtensionRelease;
      };
    };
    readonly audio: {
      /** A one-shot sound, by asset reference or address. Needs "media.control". */
      readonly playSound: (reference: string, options?: { readonly volume?: number }) => void;
      readonly preload: (references: readonly string[]) => void;
      /** Raw recording. Needs "media.capture". */
      readonly capture: {
        readonly permission: () => Promise<ExtensionRecordingPermission>;
        readonly start: () => Promise<boolean>;
        readonly stop: () => Promise<ExtensionRecordedAudio | null>;
        readonly cancel: () => void;
        /** Five band levels from 0 to 1, not smoothed, at most 24 times a second. */
        readonly onLevels: (listener: (levels: readonly number[]) => void) => ExtensionRelease;
      };
    };
    readonly ai: {
      /** Needs "voice.transcribe", which only official extensions have. */
      readonly intent: (request: {
        readonly text?: string;
        readonly audio?: ExtensionRecordedAudio;
        readonly candidates: readonly ExtensionIntentCandidate[];
        readonly hints?: Readonly<
          Record<string, { readonly keywords?: readonly string[]; readonly utterances?: readonly string[] } | undefined>
        >;
        readonly prompt?: string;
        readonly variables?: Readonly<Record<string, RuntimeVariableValue>>;
        readonly signal?: AbortSignal;
      }) => Promise<ExtensionIntentResult>;
    };
    readonly assets: {
      /** The same as a view's `resolveAsset`. */
      readonly url: (reference: string) => string;
      /** A view's load is aborted when the view goes. More than 64 MB during one node is served, with a warning. */
      readonly load: (reference: string) => Promise<ArrayBuffer>;
    };
    /** Submitting needs "interaction.submit". */
    readonly interaction: {
      /** Call it before any asynchronous work: the current node is not looked up again. */
      readonly captureInteraction: () => PlayerExtensionInteractionCommand;
      /** Writes the node's temporary variables, then takes the first output, in declared order, whose conditions hold. */
      readonly finish: (values: RuntimeInteractionResultValues) => CommandOutcome;
    };
    /** Chapter indexes count from 0. */
    readonly story: {
      /** Needs "story.jump". Like `rewind`; to a node that was never visited it keeps the variables. */
      readonly jump: (nodeId: string, expected: RuntimeExecutionIdentity, chapterIndex?: number) => CommandOutcome;
      /** Needs "story.rewind". Back to a visited node, also on a dead line, with the variables it was entered with. */
      readonly rewind: (nodeId: string, expected: RuntimeExecutionIdentity, chapterIndex?: number) => CommandOutcome;
      /** Needs "story.restart". */
      readonly restart: (expected: RuntimeExecutionIdentity) => CommandOutcome;
    };
    /** The one source of the chart's model, routes and drawing rules. Layout, theme and viewport are the extension's. */
    readonly starchart: {
      /** Cached for each data source. */
      readonly model: (dataSource: StoryDataSource) => ChartModel;
      /** From scene to scene, interactions passed through: one route for each handle and target. */
      readonly routes: (model: ChartModel, sceneId: string) => readonly ChartRoute[];
      /** The circles of a scene's handle chain. */
      readonly joints: (model: ChartModel, sceneId: string) => readonly ChartJoint[];
      /** Whether to draw a route: every one of its edges was walked. */
      readonly walked: (model: ChartModel, route: { readonly edgeIds: readonly string[] }) => boolean;
      /** Every edge is live. Where the player gives no live line, walked edges count as live. */
      readonly live: (model: ChartModel, route: { readonly edgeIds: readonly string[] }) => boolean;
      /** Both ends of every live edge, and the current node. */
      readonly liveNodes: (model: ChartModel, chapterIndex: number) => ReadonlySet<string>;
      /**
       * The official chart's layout, but with each node of a group on its own: the same object for the same revision,
       * chapter and options.
       */
      readonly layout: (
        dataSource: StoryDataSource,
        chapterIndex: number,
        options?: ChartLayoutOptions,
      ) => StarChartLayout;
      /** `story.rewind` with the present execution identity. */
      readonly rewindTo: (nodeId: string, chapterIndex?: number) => CommandOutcome;
    };
    readonly phase: {
      readonly get: () => PlayerGamePhase;
      readonly subscribe: (listener: (phase: PlayerGamePhase) => void) => ExtensionRelease;
    };
    /** Known before the engine loads. */
    readonly work: { readonly get: () => PlayerWorkDescriptor };
    /** Can be read on the start page already. `remove`, `rename` and `create` need "save.manage". */
    readonly saves: {
      readonly list: () => readonly PlayerSaveSummary[];
      readonly latest: () => PlayerSaveSummary | null;
      readonly subscribe: (listener: (saves: readonly PlayerSaveSummary[]) => void) => ExtensionRelease;
      readonly remove: (saveId: string) => void;
      readonly rename: (saveId: string, label: string) => void;
      /** Only while the engine runs. */
      readonly create: (label?: string) => PlayerSaveSummary;
    };
    readonly lifecycle: {
      /** Aborted when the extension is released. */
      readonly signal: AbortSignal;
      readonly onDispose: (cleanup: ExtensionCleanup) => ExtensionRelease;
    };
  }

  // ---- Interaction results and progress kinds

  /** Every key is a result variable that the view declares in `viewResultVariables`. */
  export type RuntimeInteractionResultValues = Readonly<Record<string, RuntimeVariableValue>>;
  export type RuntimeInteractionFinish = (values: RuntimeInteractionResultValues) => void;

  /** Whether progress comes from a running player or only from the authored work. */
  export type ProgressSourceKind = 'live' | 'authored-only';

  // ---- Star chart model and layout

  export interface ChartRoute {
    /** The scene at which the route ends. */
    readonly to: string;
    /** The choice's text; may be empty. */
    readonly text: string;
    /** The interactions passed, in order, those of the handle chain included. */
    readonly via: readonly string[];
    readonly edgeIds: readonly string[];
  }

  /** A circle of a scene's handle chain. */
  export interface ChartJoint {
    readonly targetId: string;
    /** The chain's edges into it. */
    readonly edgeIds: readonly string[];
    /** The scene itself for the first handle, the first target of the handle before for each later one. */
    readonly attachTo: string;
  }

  export interface ChartChapter {
    readonly index: number;
    readonly label: string;
    readonly title: string;
    readonly nodes: ReadonlyMap<string, { readonly kind: 'scene' | 'interaction'; readonly label: string }>;
    readonly scenes: readonly string[];
    /** Outgoing edges by source, in connection order. */
    readonly out: ReadonlyMap<string, readonly StoryDataSourceEdge[]>;
    readonly edges: readonly StoryDataSourceEdge[];
    readonly entry: string | null;
    readonly total: number;
    /** The explored footprint, which only grows. */
    readonly visitedIds: ReadonlySet<string>;
    /** The trace used to decide rewinds; not the current position. */
    readonly activeIds: ReadonlySet<string>;
    /** Walked edges, dead lines included. */
    readonly walkedIds: ReadonlySet<string>;
    /** Live edges; where the player gives no live line, all walked edges. */
    readonly liveIds: ReadonlySet<string>;
    /** Whether the player gave a live line. */
    readonly liveKnown: boolean;
    /** The one current position; null when it lies in another chapter. */
    readonly currentId: string | null;
    /** The handle chain of each scene, in ascending time. */
    readonly exits: ReadonlyMap<string, StoryDataSource['sceneExits'][string]['handles']>;
    /** How much is explored, 0 to 100. */
    readonly percent: number;
    readonly endings: readonly {
      readonly nodeId: string;
      readonly variant: 'completion' | 'failure';
      readonly got: boolean;
    }[];
    readonly accessible: boolean;
    readonly paid: boolean;
  }

  export interface ChartModel {
    readonly title: string;
    readonly chapters: readonly ChartChapter[];
    readonly chapterOf: (nodeId: string) => ChartChapter | undefined;
  }

  /** What is absent takes the official default. */
  export interface ChartLayoutOptions {
    readonly orientation?: 'horizontal' | 'vertical';
    readonly nodeWidth?: number;
    readonly nodeHeight?: number;
    readonly dotWidth?: number;
    readonly dotHeight?: number;
    /** Overrides of edge labels, the author's own coordinates and the distances of choice lines. */
    readonly presentation?: Readonly<Record<string, unknown>>;
  }

  export interface ChartLayoutNode {
    readonly id: string;
    readonly type: 'scene' | 'interaction';
    readonly label: string;
    /** The centre, on a grid of 20 px. */
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
    readonly isEntry?: boolean;
    readonly isEnding?: boolean;
    /** How many cut scenes were merged into this card. */
    readonly mergedCount?: number;
    readonly original?: unknown;
  }

  export interface ChartLayoutEdge {
    readonly id: string;
    readonly source: string;
    readonly target: string;
    readonly sourceHandle: string;
    readonly optionId?: string;
    /** The sticker's name, else the exit's name, else the option's text. */
    readonly label?: string;
    /** Dashed for an edge that points back and closes a loop; solid when absent. */
    readonly lineStyle?: 'solid' | 'dashed';
    readonly waypoints?: readonly { readonly x: number; readonly y: number }[];
  }

  /** Point for point that of the official star chart. */
  export interface StarChartLayout {
    readonly nodes: readonly ChartLayoutNode[];
    readonly edges: readonly ChartLayoutEdge[];
    readonly width: number;
    readonly height: number;
    readonly regions?: readonly unknown[];
    readonly lanes?: readonly unknown[];
  }

  // ---- The story data source

  export interface StoryDataSourceNode {
    readonly id: string;
    readonly type: 'scene' | 'interaction';
    readonly chapterIndex: number;
    readonly label: string;
    readonly summary?: string;
    readonly isEntry?: boolean;
    /** The author's mark. */
    readonly endingType?: 'victory' | 'failure';
    /** For `resolveAsset`. */
    readonly coverRef?: string;
    readonly canvasPosition?: { x: number; y: number };
  }

  export interface StoryDataSourceEdge {
    readonly id: string;
    readonly source: string;
    readonly target: string;
    readonly sourceHandle: string;
    /** A handle on a scene's timeline, an interaction's option, or its time-out. */
    readonly sourceHandleKind: 'handle' | 'option' | 'timeout';
    /** The handle's time, else 0. A chain starts at the earliest. */
    readonly sourceHandleTimestamp: number;
    readonly chapterIndex: number;
    /** The sticker's name, else the exit's name, else the option's text. */
    readonly label?: string;
  }

  export interface StoryDataSourceVariable {
    readonly value: RuntimeVariableValue;
    readonly declared: 'importantInfo' | 'prop';
  }

  /** The whole graph and the way through it, as plain data. */
  export interface StoryDataSource {
    readonly interfaceVersion: 1;
    /** Changes with the authored work, and with what has been explored of it. */
    readonly revision: string;
    readonly meta: { readonly workId: string; readonly title: string; readonly orientation: 'horizontal' | 'vertical' };
    readonly chapters: readonly {
      readonly index: number;
      readonly unitId: string;
      readonly label: string;
      readonly title: string;
    }[];
    readonly nodes: readonly StoryDataSourceNode[];
    readonly edges: readonly StoryDataSourceEdge[];
    /** For every scene, its exits that start at a timeline handle, in ascending time. */
    readonly sceneExits: Readonly<
      Record<
        string,
        {
          readonly handles: readonly {
            readonly handleId: string;
            readonly timestamp: number;
            readonly targetId: string;
            readonly edgeId: string;
            /** The scene itself for the first handle, the first target of the handle before for each later one. */
            readonly attachToNodeId: string;
          }[];
        }
      >
    >;
    /** Nodes where the story can end: "completion" when marked as a victory. */
    readonly endings: readonly {
      readonly nodeId: string;
      readonly chapterIndex: number;
      readonly variant: 'completion' | 'failure';
    }[];
    readonly variables: {
      readonly global: Readonly<Record<string, StoryDataSourceVariable>>;
      readonly stage: Readonly<Record<string, RuntimeVariableValue>>;
    };
    readonly progress: {
      readonly source: ProgressSourceKind;
      /** The explored footprint, which only grows. */
      readonly visitedNodeIds: readonly string[];
      /** Every edge ever walked, dead lines included. */
      readonly exploredEdgeIds: readonly string[];
      /**
       * The choices taken from the entry to the current position. Empty: no move yet. Absent: the player gives no live
       * line; draw the explored edges as walked, and never work one out yourself.
       */
      readonly liveEdgeIds?: readonly string[];
      /** The nodes mounted now, perhaps a scene and an interaction on it; not the current position. */
      readonly activeNodeIds: readonly string[];
      /** The current interaction, else the current scene; null without a running player. */
      readonly currentNodeId: string | null;
      /** By chapter index. */
      readonly completion: Readonly<
        Record<number, { readonly total: number; readonly visited: number; readonly percent: number }>
      >;
      /** Which chapters the story has unlocked. */
      readonly chapterAccessible: readonly boolean[];
    };
    /** Chapters that were bought; apart from what the story has unlocked. */
    readonly entitlement: { readonly paidChapterIndexes: readonly number[] };
    readonly timeline: {
      readonly state: 'playing' | 'interaction' | 'ending_freeze' | 'idle';
      readonly chapterIndex: number | null;
      readonly sceneId: string | null;
      readonly interactionId: string | null;
      readonly videoRelativeTime: number;
      readonly elapsed: number;
    };
  }

  // ---- View props

  /** What the player passes to a view, as far as the view declares it. */
  export interface RuntimeVueViewProps {
    readonly sdk: PlayerExtensionContext;
    readonly snapshot: PlayerExtensionSnapshot;
    /** A hidden view stops its timers, animations and polling. */
    readonly visible: boolean;
    /** The view's only source of time: no wall clock, no animation-frame loop of its own. It is not reactive. */
    readonly gameClock: {
      readonly active: boolean;
      /** Seconds of active presentation, for frame animation. Stands in the background and while the story waits. */
      readonly activeTime: number;
      /** Seconds since the view was mounted; never frozen. */
      readonly totalTime: number;
      /** Of the reference media: 0 again on every loop, and 0 without any. */
      readonly videoTime: number;
      /** Seconds advanced in this frame; 0 while frozen. */
      readonly delta: number;
      /** The floor of `activeTime` × fps. */
      readonly frame: (fps: number) => number;
      readonly frameProgress: (fps: number) => number;
      readonly onTick: (
        listener: (tick: {
          readonly activeTime: number;
          readonly totalTime: number;
          readonly videoTime: number;
          readonly delta: number;
          readonly active: boolean;
        }) => void,
      ) => () => void;
    };
    /** The binding's configuration, frozen. Any field may be missing. */
    readonly config: Readonly<Record<string, RuntimeConfigValue>>;
    /** Interaction views: hands in the result, by which the author's conditions choose the exit. */
    readonly finish?: RuntimeInteractionFinish;
    /** Replacements of the star chart and the chapter list, popups, modals and drawers. */
    readonly dataSource?: StoryDataSource;
    /**
     * The address of a key of the manifest's `assets`, or of an asset that the sdk names or the author has chosen in the
     * settings; empty for any other.
     */
    readonly resolveAsset: (reference: string) => string;
    /** "hudItem" views: drawn as the button, or as the content of its popup. */
    readonly mode?: 'button' | 'popup';
    /** "hudItem" views: 24, 32, 40 or 50 px. For sizing glyphs only, never the button's footprint. */
    readonly hudSize?: 's' | 'm' | 'l' | 'xl';
    readonly navigation: {
      /** Starts the game: from the beginning, from the automatic save (the default), or from `saveId`. */
      readonly openPlayback: (request?: {
        autoPlay?: boolean;
        hideControls?: boolean;
        start?: 'new' | 'continue' | 'load';
        saveId?: string;
      }) => Promise<void>;
      /** Back to the start page. */
      readonly openEntry: () => Promise<void>;
      readonly loadSave: (saveId: string) => Promise<void>;
      readonly requestExit: () => Promise<void>;
      /** Rejects with "SURFACE_NOT_FOUND", or with "CAPABILITY_DENIED" for another's surface without "surface.open". */
      readonly openSurface: (surfaceId: string) => Promise<void>;
      readonly closeSurface: () => Promise<void>;
      /** Closes the view's own full-screen popup, if it is open. */
      readonly closeModal: () => Promise<void>;
    };
  }

  // ---- Configuration

  export type RuntimeConfigValue =
    | null
    | boolean
    | number
    | string
    | readonly RuntimeConfigValue[]
    | { readonly [key: string]: RuntimeConfigValue };

  export type ConfigFieldSchema = { label: string; description?: string } & (
    | { type: 'number'; default?: number; min?: number; max?: number; step?: number }
    | { type: 'string'; default?: string; placeholder?: string }
    | { type: 'boolean'; default?: boolean }
    | { type: 'color'; default?: string }
    | { type: 'select'; options: { value: string; label: string }[]; default?: string }
    | { type: 'vec2'; default?: { x: number; y: number } }
    | {
        type: 'table';
        columns: { key: string; label: string; type: 'number' | 'string' | 'boolean' | 'option' }[];
        default?: Record<string, unknown>[];
      }
    | { type: 'asset'; accept?: 'image' | 'audio' | 'video'; default?: string }
    /** A control of the studio, by its id. With `persist` false its value is neither stored nor checked. */
    | { type: 'host'; host: { id: string; props?: Record<string, unknown>; persist?: boolean } }
  );

  /** The entry may export one as `configSchema`, a static object literal. */
  export type ConfigSchema = Readonly<Record<string, ConfigFieldSchema>>;
  /** `viewConfigSchemas`, by view id. It takes precedence, and a view without an entry has no configuration. */
  export type ViewConfigSchemas = Readonly<Record<string, ConfigSchema>>;

  // ---- Result variables

  /** What an interaction view hands back, such as a score. Outputs and branches are the author's. */
  export interface InteractionResultVariable {
    readonly name: string;
    readonly label: string;
    readonly type: 'number' | 'boolean' | 'string';
    readonly defaultValue: RuntimeVariableValue;
    readonly description?: string;
  }

  /** `viewResultVariables`, by view id: a static object literal that the entry exports. */
  export type ViewResultVariables = Readonly<Record<string, readonly InteractionResultVariable[]>>;

  // ---- The extension

  /** The entry's default export. */
  export interface RuntimeVueExtension {
    /** Equal to the manifest's id. */
    readonly id: string;
    /** For long-lived services, whether or not a view is shown. The player waits for it 3 s at most. */
    readonly activate: (sdk: PlayerExtensionContext) => void | Promise<void>;
    readonly deactivate?: (sdk: PlayerExtensionContext) => void | Promise<void>;
    readonly views: readonly {
      /** Unique within the extension. */
      readonly id: string;
      readonly slot:
        | 'entry'
        | 'overlay'
        | 'interaction'
        | 'module:starchart'
        | 'module:chapterList'
        | 'hudItem'
        | 'modal'
        | 'drawer';
      /** Normally the default export of a single-file view. */
      readonly component: object | ((...args: never[]) => unknown);
      /** Interaction views: the node, which the binding fills in. */
      readonly interactionId?: string;
      /** Interaction views: in place of the interaction area (the default), or in it beside the options. */
      readonly interactionPresentation?: 'fullscreen' | 'inline';
      readonly order?: number;
      /** Overlays: "hud" (the default) is suspended under full-screen modals, "fullscreen" floats above them. */
      readonly overlayLayer?: 'hud' | 'fullscreen';
      /** Modals and drawers: the id by which they are opened; the view's id when absent. */
      readonly surface?: string;
      /** Modals: those of the system lie above those of the content. */
      readonly lane?: 'content' | 'system';
      readonly presentation?: 'fullscreen' | 'sheet' | 'drawer';
      /** "hudItem" views: the surface of this extension that a press opens. */
      readonly opens?: string;
      readonly button?: {
        /** Cells of the row, 1 when absent: nothing else decides the size. */
        readonly span?: 1 | 2 | 3;
        readonly kind?: 'icon' | 'label' | 'image' | 'custom';
        readonly tone?: 'default' | 'accent';
        /** The looks that the author may choose. The player draws "icon" and "texture", the view "custom". */
        readonly modes?: readonly ('icon' | 'texture' | 'custom')[];
        /** Used while the author has chosen none. */
        readonly defaults?: { readonly icon?: string; readonly label?: string; readonly texture?: string };
      };
      /** Shown behind the "?" of the mount card: result variables, settings, and when the result is handed in. */
      readonly help?: string;
    }[];
  }
}

declare module '*.vue' {
  const component: object;
  export default component;
}
