/*
 * Collects the names, help texts and settings of the official extensions as an English studio
 * shows them, and expects no Chinese character in them.
 */
import { expect, test } from 'vitest';
import { listOfficialExtensions } from '#core';
import { loadDictionary } from '#studio/i18n/dictionaries.ts';
import { lookup, type TranslateFn } from '#studio/i18n/language.tsx';
import { officialHelp, officialName, officialSchema } from './officialTexts.ts';

test('official extensions and their settings have English texts throughout', async () => {
  const dictionary = await loadDictionary('en');
  // A key without an English text yields its own name plus the Chinese fallback, so the failing
  // line tells which key to add.
  const english: TranslateFn = (key, fallback) => lookup(dictionary, key) ?? `${key}: ${fallback}`;
  const texts = listOfficialExtensions().flatMap((definition) => {
    const { id, configSchema, views } = definition;
    const schemas = [configSchema, ...views.map(({ inspectorSchema = {} }) => inspectorSchema)];
    return [
      officialName(english, definition),
      ...views.flatMap(({ help }) => (help ? officialHelp(english, id, help) : [])),
      ...schemas.map((schema) => JSON.stringify(officialSchema(english, id, schema), null, 1)),
    ];
  });
  // The dot stops at line breaks, so each match is one line of the indented JSON.
  expect(texts.flatMap((text) => text.match(/.*\p{Script=Han}.*/gu) ?? [])).toEqual([]);
});
