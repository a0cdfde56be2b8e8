/*
 * Builds a loading screen with a cover and a click sound and checks which assets are collected,
 * and that references, addresses and boot variables are renamed.
 */
import { expect, test } from 'vitest';
import { createLoadingScreenBootstrap } from './loading-screen-bootstrap.ts';
import { createMinimalPloqSnapshot } from './ploq/new-work.ts';

test('a build ships the assets that its loading screen shows, under their names in the build', () => {
  const { main, resources } = createMinimalPloqSnapshot();
  main.meta.gameCoverAssetId = 'cover';
  main.loadingScreen!.stage.entities[4]!.visual.clickSoundAssetId = 'click';
  // The spaces around the address must be gone before it is mapped.
  const asset = (id: string) => ({ id, name: id, url: ` ${id}.bin ` });
  // The cover lies in a subfolder but must come out in a flat list. Nothing refers to `other`, so
  // it stays behind.
  resources!.images.children = [{ id: 'f', name: 'f', children: [], assets: [asset('cover'), asset('other')] }];
  resources!.audios.assets = [asset('click')];

  const bootstrap = createLoadingScreenBootstrap(
    { main, resources },
    (id) => `@${id}`,
    (url) => `./${url}`,
  );
  expect(bootstrap.loadingScreen.stage.entities[4]!.visual.clickSoundAssetId).toBe('@click');
  expect(bootstrap.resources.images.assets).toEqual([{ id: '@cover', name: 'cover', url: './cover.bin' }]);
  expect(bootstrap.resources.audios.assets).toEqual([{ id: '@click', name: 'click', url: './click.bin' }]);
  expect(bootstrap.globalVariables).toEqual({ __boot_video_url: '', __boot_cover_url: './cover.bin' });

  // The work still has a cover id, but no entity shows it now, so neither the asset nor its
  // address may be included.
  main.loadingScreen!.stage.entities = [];
  const bare = createLoadingScreenBootstrap({ main, resources });
  expect(bare.resources.images.assets).toEqual([]);
  expect(bare.globalVariables.__boot_cover_url).toBe('');
});
