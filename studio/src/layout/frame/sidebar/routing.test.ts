/*
 * Tests the routing rules without rendering: a route and a changed focus go in, and the shown
 * panel comes out. `follow` passes a list of changes through `followWork`, so later steps depend
 * on what earlier ones left in `activeTab` and `returnTab`. The last table checks the limits of
 * the sidebar's width.
 */
import { expect, test } from 'vitest';
import { followWork, keepListed, type LeftRoute, openPanel, shownTab, startRoute, type WorkFocus } from './routing.ts';
import { limitWidth } from './width.ts';

const START = startRoute({ nodeClickToken: 0 });
/**
 * Differs from the outline, so that a return to the earlier panel can be told from the fallback.
 */
const VARIABLES: LeftRoute = { ...START, activeTab: 'builtin.panel.variables' };
const NODE = { selectedNodeId: 'rain', selectedCount: 1 };
const NOTHING = { selectedNodeId: null, selectedCount: 0 };

/** What is shown after each change of what the author works on. */
function follow(route: LeftRoute, ...changes: Partial<WorkFocus>[]): (string | undefined)[] {
  return changes.map((change) => {
    // Fields that a change leaves out keep their value from the step before.
    route = followWork(route, { ...route.focus, ...change });
    return shownTab(route)?.replace('builtin.panel.', '');
  });
}

// In the first row the click alone still shows 'variables': the inspector is already active, but
// can't be shown until a node is selected. Entering 'starmap' saves no panel to return to, so that
// row ends at the outline.
test.each<[string, Partial<WorkFocus>[], string[]]>([
  ['a node is clicked and left', [{ nodeClickToken: 1 }, NODE, NOTHING], ['variables', 'inspector', 'variables']],
  ['several nodes are selected', [{ selectedCount: 3 }, NOTHING], ['inspector', 'variables']],
  ['the work is played', [{ viewportTab: 'play' }, { viewportTab: 'blueprint' }], ['inspector', 'variables']],
  [
    'a skin is looked at, where the inspector needs no node',
    [{ viewportTab: 'starmap' }, NODE, NOTHING],
    ['inspector', 'inspector', 'outline'],
  ],
  [
    'a stage is edited',
    [{ nodeClickToken: 1, ...NODE }, { viewportTab: 'stage' }, NOTHING, { viewportTab: 'blueprint' }],
    ['inspector', 'inspector', 'inspector', 'variables'],
  ],
  [
    'another part asks for a panel that has become a window',
    [{ forceActiveTab: 'builtin.panel.settings' }, { forceActiveTab: null }],
    ['outline', 'outline'],
  ],
])('the panel when %s', (_, changes, shown) => {
  expect(follow(VARIABLES, ...changes)).toEqual(shown);
});

test('a selection that grows from one node to several keeps the inspector', () => {
  const changes = [
    { nodeClickToken: 1, ...NODE },
    { selectedNodeId: null, selectedCount: 2 },
  ];
  expect(follow(VARIABLES, ...changes)).toEqual(['inspector', 'inspector']);
});

// The route still holds 'variables' to return to, but that is used only if the inspector is
// active.
test('a panel that the author picks beside a selected node stays when the selection ends', () => {
  const selected = followWork(VARIABLES, { ...VARIABLES.focus, nodeClickToken: 1, ...NODE });
  expect(follow({ ...selected, activeTab: 'builtin.panel.outline' }, NOTHING)).toEqual(['outline']);
});

test('a panel that has gone gives way, a hidden one stays hidden', () => {
  const listed = ['builtin.panel.outline', 'builtin.panel.inspector'];
  const gone = openPanel(START, 'ext.a.notes');
  expect(keepListed(gone, listed).activeTab).toBe('builtin.panel.outline');
  expect(keepListed({ ...gone, focus: { ...gone.focus, ...NODE } }, listed).activeTab).toBe('builtin.panel.inspector');
  const hidden = { ...START, activeTab: null };
  // Checks identity, since `LeftSidebar` sets its state whenever it gets another object; an equal
  // copy would make it render without end.
  expect(keepListed(hidden, listed)).toBe(hidden);
});

// 40 % of 1600 px is 640 px. The other rows show fixed bounds of 180 and 1000 px; in a 400 px
// window the lower one wins over the 160 px that 40 % would allow.
test.each([
  [1600, 100, 180],
  [1600, 900, 640],
  [1000, 900, 400],
  [3000, 1100, 1000],
  [400, 300, 180],
])('in a window of %i px a sidebar dragged to %i px is %i px wide', (windowWidth, width, expected) => {
  expect(limitWidth(width, windowWidth, { minWidthPercent: 10, maxWidthPercent: 40 })).toBe(expected);
});
