/*
 * Registers two views, `present` for the confrontation and `handbook` for the handbook.
 */
import type { OfficialExtension } from '../../extensions/viewProps.ts';
import Confrontation from './Confrontation.vue';
import Handbook from './Handbook.vue';

export default { views: { present: Confrontation, handbook: Handbook } } satisfies OfficialExtension;
