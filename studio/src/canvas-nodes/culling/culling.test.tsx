/*
 * Runs the culling in a real browser, since it depends on layout, intersection observers and
 * animation frames. One test moves a bare card across the two margins, one drives the queue
 * directly, and the last joins both through `NodeFlexLayer` and the shared selection.
 */
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { setView } from '#studio/state/view/viewState.ts';
import { requestCull, requestMount } from './flexQueue.ts';
import { NodeFlexLayer } from './NodeFlexLayer.tsx';
import { CanvasCullingScope, useSoftCulling } from './softCulling.tsx';

// The selection outlives a test, and a selected node keeps its content mounted.
afterEach(() => setView({ selectedNodeIds: [] }));

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

function Card() {
  return useSoftCulling('a"b') ? 'far' : 'near';
}

/** A canvas 200 pixels wide, with one node. */
function canvas(content: React.ReactNode, x: number) {
  // The pane's class makes it the observers' root, so its 200 pixels set the margins. The quote in
  // the node's id checks that the selector is escaped.
  return (
    <CanvasCullingScope>
      <div className="react-flow__pane" style={{ position: 'relative', width: 200, height: 200, overflow: 'hidden' }}>
        <div
          className="react-flow__node"
          data-id={'a"b'}
          style={{ position: 'absolute', left: x, width: 50, height: 50 }}
        >
          {content}
        </div>
      </div>
    </CanvasCullingScope>
  );
}

// The margins reach to 200 + 80 = 280 and 200 + 120 = 320. At 300 the card lies between them and
// keeps its last state, so the same place gives 'far' or 'near' depending on where it came from.
test('a card appears within 40 % of the canvas and goes beyond 60 %', async () => {
  const screen = await render(canvas(<Card />, 300));
  for (const [x, shown] of [
    [300, 'far'],
    [270, 'near'],
    [300, 'near'],
    [330, 'far'],
    [300, 'far'],
  ] as const) {
    await screen.rerender(canvas(<Card />, x));
    // Lets reports arrive first; otherwise the poll could pass on the old text where no change is
    // expected.
    for (let frame = 0; frame < 6; frame++) await nextFrame();
    await expect.poll(() => screen.container.textContent).toBe(shown);
  }
});

test('previews are mounted two in a frame, in order, unless they are gone again', async () => {
  const mounted: string[] = [];
  for (const id of ['a', 'b', 'c', 'd', 'e']) requestMount(id, () => mounted.push(id));
  // Replaces b's waiting mount. Drops run before mounts in a frame, hence '-b' comes first and c
  // takes the free place.
  requestCull('b', () => mounted.push('-b'));
  const frames: string[] = [];
  for (let frame = 0; frame < 3; frame++) {
    await nextFrame();
    frames.push(mounted.splice(0).join(' '));
  }
  expect(frames).toEqual(['-b a c', 'd e', '']);
});

test('the content of a selected node stays when it leaves the view', async () => {
  const layer = (
    <NodeFlexLayer nodeId={'a"b'} cullDebounceMs={20}>
      preview
    </NodeFlexLayer>
  );
  const screen = await render(canvas(layer, 0));
  const isMounted = () => screen.container.textContent === 'preview';
  await expect.poll(isMounted).toBe(true);
  setView({ selectedNodeIds: ['a"b'] });
  await screen.rerender(canvas(layer, 1000));
  // Far longer than the 20 ms delay, so an unselected card would have lost its content by now.
  await new Promise((resolve) => setTimeout(resolve, 150));
  expect(isMounted()).toBe(true);
  setView({ selectedNodeIds: [] });
  await expect.poll(isMounted).toBe(false);
});
