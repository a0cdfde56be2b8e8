/*
 * Registers the star map as view `starmap` and re-exports `ChartView` by name.
 */
import type { OfficialExtension } from '../../extensions/viewProps.ts';
import ChartView from './ChartView.vue';
import StarMap from './StarMap.vue';

export { ChartView };
export default { views: { starmap: StarMap } } satisfies OfficialExtension;
