/*
 * Renders a `VideoAssetPicker` for the open work, using `kind` also as the key of the resource
 * list, with `EMPTY_FOLDER` in place of a list that doesn't exist.
 */
import { EMPTY_FOLDER } from '#studio/layout/inspector/declarative/controls/AssetPickerFieldControl.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { VideoAssetPicker, type VideoAssetPickerProps } from './VideoAssetPicker.tsx';

interface WorkAssetPickerProps extends Omit<VideoAssetPickerProps, 'root' | 'kind'> {
  kind: 'images' | 'videos' | 'audios';
}

export function WorkAssetPicker(props: WorkAssetPickerProps) {
  return <VideoAssetPicker {...props} root={useWork(({ resources }) => resources?.[props.kind]) ?? EMPTY_FOLDER} />;
}
