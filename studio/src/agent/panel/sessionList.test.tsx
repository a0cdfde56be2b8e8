/*
 * Renders the conversation list in a real browser with 400 entries and a fixed height, because the
 * number of drawn rows depends on actual layout.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import type { AgentSessionControls } from '../task/controls.ts';
import { AgentSessionList } from './AgentSessionList.tsx';
import './panel.css';

test('of hundreds of conversations only those in view are drawn, at the height that the list counts with', async () => {
  const sessions = Array.from({ length: 400 }, (_, index) => ({
    id: `${index}`,
    title: `对话 ${index}`,
    messageCount: 1,
    totalCostCredits: 0,
  }));
  const switchSession = vi.fn();
  const session = { sessions, activeSessionId: '0', switchSession } as unknown as AgentSessionControls;
  await render(
    <div style={{ display: 'flex', height: 300 }}>
      <AgentSessionList session={session} />
    </div>,
  );
  // Queried anew on each call, since scrolling replaces the rows.
  const rows = () => page.getByRole('listitem').elements();
  await expect.poll(() => rows().length).toBeGreaterThan(5);
  expect(rows().length).toBeLessThan(30);
  const [first, second] = rows().map((row) => row.getBoundingClientRect());
  const list = page.getByRole('list').element();
  // Full scroll height divided by the distance between two rows must give about 400, or the
  // assumed row height differs from the drawn one.
  expect(list.scrollHeight / (second!.top - first!.top)).toBeCloseTo(400, 0);

  // The last entry gets a row only after scrolling to the end.
  list.scrollTop = list.scrollHeight;
  await userEvent.click(page.getByText('对话 399'));
  expect(switchSession).toHaveBeenCalledWith('399');
});
