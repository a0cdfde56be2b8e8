/** A task runs under one of two skills: it edits the work, or it only advises. */
import STUDIO_CHAT_SYSTEM_PROMPT from './chatPrompt.md?raw';
import STUDIO_SKILL_BOOK from './skillBook.md?raw';

export interface AgentSkill {
  id: string;
  systemPrompt: string;
  /** The most model calls in one segment, apart from summaries. */
  maxIterations: number;
  temperature: number;
  enableThinking: boolean;
}

export const STUDIO_BLUEPRINT_SKILL: AgentSkill = {
  id: 'studio-blueprint',
  systemPrompt: STUDIO_SKILL_BOOK,
  maxIterations: 20,
  temperature: 0.3,
  enableThinking: true,
};

const STUDIO_CHAT_SKILL: AgentSkill = {
  id: 'studio-chat',
  systemPrompt: STUDIO_CHAT_SYSTEM_PROMPT,
  maxIterations: 6,
  temperature: 0.6,
  enableThinking: true,
};

export const skillForMode = (mode: string | undefined): AgentSkill =>
  mode === 'chat' ? STUDIO_CHAT_SKILL : STUDIO_BLUEPRINT_SKILL;

export const systemPromptForMode = (mode: string | undefined): string => skillForMode(mode).systemPrompt;
