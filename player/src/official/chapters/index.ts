/*
 * Registers the chapter list component under the view name `list`.
 */
import type { OfficialExtension } from '../../extensions/viewProps.ts';
import ChapterList from './ChapterList.vue';

export default { views: { list: ChapterList } } satisfies OfficialExtension;
