/** Entry names of a new work. A stored work may use others: its "main.json" names them. */
export const MINIMAL_VARIABLES_PATH = 'variables.json';
export const MINIMAL_MARKDOWN_PATH = 'interactive.md';
export const MINIMAL_RESOURCES_PATH = 'resources.json';
export const MINIMAL_CHAPTER_PATH = 'chapters/01-prologue.json';

export const PLOQ_RUNTIME_EXTENSIONS_PATH = 'runtime-extensions.json';
export const PLOQ_OFFICIAL_EXTENSIONS_PATH = 'official-extensions.json';

/** Surfaces of the official star chart and chapter list, which an extension may take over. */
export const OFFICIAL_SURFACE_STARMAP = 'starmap';
export const OFFICIAL_SURFACE_CHAPTERS = 'chapters';
