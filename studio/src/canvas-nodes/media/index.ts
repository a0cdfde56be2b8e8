export * from './assetDrop.ts';
export * from './cloudAsset.ts';
export * from './mediaKinds.ts';
export * from './NodeDownloadBar.tsx';
export * from './nodeDownloads.ts';
export * from './NodeMediaEmptyHint.tsx';
export * from './NodeVideoPreview.tsx';
export * from './videoUpload.tsx';
