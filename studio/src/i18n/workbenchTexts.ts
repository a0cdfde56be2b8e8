/** Adds the Chinese texts that only an open work needs. They load with the workbench, not with the start page. */
import { DICT } from './dictionaries.ts';
import zhWorkbench from './zh.workbench.json';

DICT.zh = { ...DICT.zh, ...zhWorkbench };
