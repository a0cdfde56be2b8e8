import { expect, test } from 'vitest';
import { CinematicClipSchema, EMPTY_CINEMATIC_FX, resolveCinematicFx } from './cinematic-fx.ts';
import { PloqInteractionSchema } from './interaction.ts';
import { PloqOptionSchema } from './legacy-options.ts';

const node = { id: 'i', unitId: '1', label: 'Choice', number: '1', slugline: '', choicePrompt: '', options: [] };

test('an interaction reads complete from what it must have, and keeps the data of extensions', () => {
  const ext = { 'ext.a.b': { any: ['thing'] } };
  const interaction = PloqInteractionSchema.parse({
    ...node,
    timeoutSeconds: '300',
    ext,
    bgm: { volume: 12.5, old: 1 },
  });
  expect(interaction).toMatchObject({ timeoutSeconds: 120, ext, layout: { optionsPerRow: 1 }, pluginStages: {} });
  expect(interaction.bgm).toEqual({ audioAssetId: '', loop: true, volume: 13 });
  expect(interaction).not.toHaveProperty('stage');
});

test('an option without a type is a standard one; an unknown type is none', () => {
  expect(PloqOptionSchema.parse({ id: 'a', text: 'Go' })).toMatchObject({ type: 'standard', layoutOverride: {} });
  expect(PloqOptionSchema.parse({ id: 'a', type: 'advanced' })).toMatchObject({
    text: '',
    advanced: { entities: [], canvasMode: 'letterbox' },
  });
  expect(PloqOptionSchema.safeParse({ id: 'a', text: 'Go', type: null }).error?.issues[0]?.path).toEqual(['type']);
});

test("a node's own effects count only once it has left the theme's", () => {
  const [theme, own] = ['fade', 'shake'].map((preset) => ({ enter: CinematicClipSchema.parse({ preset }) }));
  expect(resolveCinematicFx(theme, own)).toBe(theme);
  expect(resolveCinematicFx(theme, own, false)).toBe(own);
  expect(resolveCinematicFx(undefined, own, true)).toBe(EMPTY_CINEMATIC_FX);
});
