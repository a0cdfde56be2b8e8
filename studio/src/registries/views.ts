import type { ReactNode } from 'react';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';
import { Registry } from './Registry.ts';
import type { EvalContext, WhenClause } from './when.ts';

export type PanelContext = EvalContext;
export type StatusBarContext = EvalContext;

export interface PanelDescriptor {
  id: string;
  /** The left side when absent. */
  side?: 'left' | 'right';
  icon: ReactNode;
  getLabel: (t: TranslateFn, context: PanelContext) => string;
  order: number;
  when?: WhenClause[];
  render: (context: PanelContext) => ReactNode;
}

export class PanelRegistry extends Registry<PanelDescriptor> {}

export interface StatusBarItemDescriptor {
  id: string;
  /** Items with smaller numbers are further left. */
  order: number;
  when?: WhenClause[];
  render: (context: StatusBarContext) => ReactNode;
}

export class StatusBarRegistry extends Registry<StatusBarItemDescriptor> {}

/** An inspector card that an extension adds to story nodes. */
export interface NodeComponentDescriptor {
  id: string;
  /** All nodes when absent. */
  targetNodeKind?: 'scene' | 'interaction' | 'all';
  schema: ComponentSchema;
  when?: WhenClause[];
}

export class NodeComponentRegistry extends Registry<NodeComponentDescriptor> {}
