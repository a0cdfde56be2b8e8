/*
 * Relabels the story graph for viewers: questions are first gathered for the covered choices, then
 * the labels of nodes and outgoing edges are rewritten from them.
 */
import type { ExtensionPlan } from '#core';
import type { Work } from '../host/work.ts';
import { describeStory, type StoryTopology } from '../story/dataSource.ts';
import type { StoryGraph } from '../story/graph.ts';
import { findInteractionView } from './placing.ts';

/**
 * Keyed by the plan alone: a later call with the same plan gets the same object, whatever graph it
 * passes.
 */
const seen = new WeakMap<ExtensionPlan, StoryTopology>();

/**
 * Describes the story as viewers may read it. Where an extension's view covers a choice, the view's question replaces
 * the author's names, which may give away the solution.
 */
export function describeSeenStory(work: Work, graph: StoryGraph): StoryTopology {
  const { snapshot, plan } = work;
  if (!seen.has(plan)) seen.set(plan, withoutNotes(describeStory(snapshot, graph), plan, graph));
  return seen.get(plan)!;
}

function withoutNotes(story: StoryTopology, plan: ExtensionPlan, graph: StoryGraph): StoryTopology {
  const questions = new Map<string, string>();
  for (const { id, label } of story.nodes) {
    const node = graph.find(id);
    const placed = node?.kind === 'interaction' ? findInteractionView(plan, id) : undefined;
    // An inline view leaves the author's names in place.
    if (node?.kind !== 'interaction' || !placed || placed.view.interactionPresentation === 'inline') continue;
    const { prompt } = placed.config;
    // An empty or non-string prompt falls through to the choice's own prompt, then to the label;
    // even then the id is recorded, so its outgoing edges lose their labels.
    questions.set(id, (typeof prompt === 'string' && prompt) || node.interaction.choicePrompt || label);
  }
  if (questions.size === 0) return story;
  return {
    ...story,
    nodes: story.nodes.map((node) => ({ ...node, label: questions.get(node.id) ?? node.label })),
    edges: story.edges.map(({ label, ...edge }) => (label && !questions.has(edge.source) ? { ...edge, label } : edge)),
  };
}
