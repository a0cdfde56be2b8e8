/** Puts a mention such as "@scene/雨夜" into the AI assistant's input, opening its panel first. */
export function appendAgentMention(mention: string): void {
  const text = mention.trim();
  if (typeof window === 'undefined' || !text) return;
  window.dispatchEvent(new CustomEvent('vts:open-right-panel', { detail: { panelId: 'builtin.panel.agent' } }));
  window.dispatchEvent(new CustomEvent('vts:agent-append-mention', { detail: { text } }));
}
