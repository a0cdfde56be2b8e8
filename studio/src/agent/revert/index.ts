export { isWorkAsAgentLeftIt } from './handEdits.ts';
export { countRevertCascade, hasRevertData } from './marks.ts';
