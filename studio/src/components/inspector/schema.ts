// The schema of inspector panels: cards with controls for the fields of one record. Extensions write such schemas too.
import type { ComponentType, ReactNode } from 'react';
import type { PloqResources, PloqSnapshot } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';

type InspectorRecord = Record<string, unknown>;

/** The edited record and its surroundings, given to a panel's functions, controls and actions. */
export interface InspectorContext {
  data: InspectorRecord;
  nodeId: string;
  nodeKind?: 'scene' | 'interaction';
  resources?: PloqResources;
  snapshot?: PloqSnapshot;
  hostCapabilities?: readonly string[];
  baseTheme?: InspectorRecord;
  baseEndingTheme?: InspectorRecord;
  parentLayout?: InspectorRecord;
  /** The interaction that hosts the edited record. */
  hostNodeData?: InspectorRecord;
  getValue: (path: string) => unknown;
  setValue: (path: string, value: unknown) => void;
  /** Writes several top-level fields at once. */
  updateFields: (patch: InspectorRecord) => void;
  t: TranslateFn;
  onJumpToThemes?: (nodeType?: string) => void;
}

export interface ComponentSchema {
  id: string;
  /** "section" when absent. */
  type?: 'section' | 'inheritable_section' | 'flat';
  title?: ReactNode | ((context: InspectorContext) => ReactNode);
  help?: string;
  defaultCollapsed?: boolean;
  onRemove?: (context: InspectorContext) => void;
  /** Needed by an "inheritable_section". */
  inheritance?: PropertyInheritanceConfig;
  properties: PropertyControlSchema[];
  actions?: InspectorActionSchema[];
  visibleIf?: (context: InspectorContext) => boolean;
  order?: number;
}

export type PropertyControlType =
  | 'text'
  | 'textarea'
  | 'number'
  | 'slider'
  | 'timeout'
  | 'toggle'
  | 'select'
  | 'segmented'
  | 'color'
  | 'asset'
  | 'button'
  | 'button_group'
  | 'custom'
  | 'host';

export interface PropertyControlSchema {
  /** Dotted path of the value in the record. */
  key: string;
  label?: string;
  type: PropertyControlType;
  tooltip?: string;
  help?: string | ((value: unknown, context: InspectorContext) => string | undefined);
  placeholder?: string;
  min?: number;
  max?: number;
  step?: number;
  unit?: string;
  /** Slider: shows the number field beside it. */
  showInput?: boolean;
  options?: SelectOptionItem[] | ((context: InspectorContext) => SelectOptionItem[]);
  assetType?: 'video' | 'audio' | 'image';
  /** Text of an asset field without an asset. `placeholder` is the hint in its search box. */
  emptyLabel?: string;
  /** Offers the files below `dir`. Without `dir`, offers the project's files and `knownRefs`. */
  assetScope?: { dir?: string | undefined; knownRefs?: readonly string[] } | undefined;
  variant?: InspectorActionSchema['variant'];
  buttons?: InspectorActionSchema[];
  /** Shown while the record holds no value. */
  defaultValue?: unknown;
  disabled?: boolean | ((context: InspectorContext) => boolean);
  visibleIf?: (context: InspectorContext) => boolean;
  render?: ComponentType<CustomControlProps>;
  /** Called after the value was written, or when a button is clicked. */
  onChange?: (value: unknown, context: InspectorContext) => void;
  host?: HostReference;
  /** Where onboarding hints find the row. */
  hintAnchor?: string;
}

export interface CustomControlProps {
  value: unknown;
  onChange: (value: unknown) => void;
  context: InspectorContext;
  schema: PropertyControlSchema;
}

export interface SelectOptionItem {
  label: string;
  value: unknown;
  icon?: ReactNode;
  description?: string;
}

export interface InspectorActionSchema {
  id: string;
  label: string;
  icon?: ReactNode;
  variant?: 'primary' | 'default' | 'danger';
  disabled?: boolean | ((context: InspectorContext) => boolean);
  visibleIf?: (context: InspectorContext) => boolean;
  run?: (context: InspectorContext) => void | Promise<void>;
  /** Runs an action of the studio in place of `run`. */
  host?: HostReference;
}

/** A control or action that the studio itself provides. */
export interface HostReference {
  id: string;
  props?: InspectorRecord;
}

/** How a section inherits its parent's values until the author overrides them. */
export interface PropertyInheritanceConfig {
  /** The field that says whether the section inherits. Only exactly false means no. */
  inheritKey: string;
  sourceLabel: string | ((context: InspectorContext) => string);
  getParentValue: (context: InspectorContext) => InspectorRecord | undefined;
  onOverride?: (parentValue: InspectorRecord | undefined, context: InspectorContext) => InspectorRecord;
  onRestore?: (context: InspectorContext) => InspectorRecord;
  onJumpToSource?: (context: InspectorContext) => void;
}
