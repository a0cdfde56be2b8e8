/** Adds the Chinese texts that only an open work needs. They come with the workbench, so the start page doesn't wait for them. */
import { DICT } from './dictionaries.ts';
import zhWorkbench from './zh.workbench.json';

DICT.zh = { ...DICT.zh, ...zhWorkbench };
