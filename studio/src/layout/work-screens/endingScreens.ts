/*
 * Reads and writes what the ending sections show: the scenes of an ending type and the texts of
 * its default ending. Texts are read as the default theme overlaid with the active theme's own. A
 * write starts from that merged result and returns a new work, leaving the given one unchanged.
 */
import {
  DEFAULT_ENDING_THEME,
  ENDING_COPY_KEYS,
  type EndingThemePresentation,
  type EndingType,
  type PloqSnapshot,
} from '#schema';
import {
  copyVariantOf,
  getActiveEndingTheme,
  isEndingOf,
  patchActiveEndingTheme,
} from '#studio/state/stages/endings.ts';

export interface EndingSceneEntry {
  id: string;
  label: string;
  chapterTitle: string;
  /** Whether the scene has an ending stage of its own, and so doesn't follow the default. */
  isCustom: boolean;
}

/**
 * Lists scenes in chapter order. A chapter with an empty title goes by its label. Even an empty
 * stage object makes a scene custom, since only its presence is tested.
 */
export const listEndingScenes = (work: PloqSnapshot, variant: EndingType): EndingSceneEntry[] =>
  work.chapters.flatMap(({ scenes, title, label: name }) =>
    scenes
      .filter((scene) => isEndingOf(work, scene, variant))
      .map(({ id, label, endingStage }) => ({
        id,
        label,
        chapterTitle: title || name,
        isCustom: Boolean(endingStage?.[variant]),
      })),
  );

export function endingPresentationOf(
  main: Pick<PloqSnapshot['main'], 'themes'>,
  variant: EndingType,
): EndingThemePresentation {
  const copyVariant = copyVariantOf(variant);
  // The spread makes a new object, which lets withEndingText assign to it. The copy is shallow, so
  // the buttons array must be replaced, not changed in place.
  return { ...DEFAULT_ENDING_THEME[copyVariant], ...getActiveEndingTheme(main).ending?.[copyVariant] };
}

/** Names a text of the ending. A number is the index of a button. */
export type EndingTextField = 'headline' | 'subtext' | number;

export function withEndingText(
  work: PloqSnapshot,
  variant: EndingType,
  field: EndingTextField,
  text: string,
): PloqSnapshot {
  const copyVariant = copyVariantOf(variant);
  const presentation = endingPresentationOf(work.main, variant);
  if (typeof field === 'string') {
    presentation[field] = text;
  } else {
    // Fills the gaps so that positions stay right: typing into the second of two unset buttons
    // gives an empty text and the new one.
    const buttons = ENDING_COPY_KEYS[copyVariant].buttons.map((_, index) =>
      index === field ? text : (presentation.buttons[index] ?? ''),
    );
    // Once the last text is cleared, the list is empty again instead of a row of empty texts.
    presentation.buttons = buttons.some(Boolean) ? buttons : [];
  }
  return { ...work, main: patchActiveEndingTheme(work.main, { [copyVariant]: presentation }) };
}
