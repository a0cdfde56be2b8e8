export { type MediaKind, mediaKindOf } from '../../desktop/bridge/mediaKinds.ts';
