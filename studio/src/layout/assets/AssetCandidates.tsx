import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { isAnimationAsset, isStaticImageFile, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import { AssetHoverPreview, type HoverPreviewTarget } from './AssetHoverPreview.tsx';
import { collectAll } from './collectAll.ts';
import { getFileIconUrl } from './fileIcons.ts';
import { type FileHover, FolderTree, LocalFolderTree, PickerRow, RowIcon } from './FolderTrees.tsx';
import { filterTreeByKind, flattenFiles, scopedAssetValue, subtreeAt, workRelativeAssetValue } from './fsTree.ts';
import { useLocalFsTree } from './useLocalFsTree.ts';
import type { VideoAssetPickerProps } from './VideoAssetPicker.tsx';

export const UNLINKED = '— 未关联 —';

interface AssetCandidatesProps extends Pick<VideoAssetPickerProps, 'root' | 'value' | 'scope'> {
  kind: string;
  projectRoot: string | null;
  query: string;
  onPick: (value: string) => void;
}

/** The list of the asset picker: folders to look through, or what the search finds. */
export function AssetCandidates(props: AssetCandidatesProps) {
  const { root, value, projectRoot, onPick } = props;
  const query = props.query.trim().toLowerCase();
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-auto p-1">
      {!query && (
        <PickerRow isSelected={!value} className="text-muted italic" onClick={() => onPick('')}>
          {UNLINKED}
        </PickerRow>
      )}
      {projectRoot ? (
        <LocalCandidates {...props} query={query} projectRoot={projectRoot} />
      ) : query ? (
        <FoundEntries {...props} query={query} />
      ) : (
        <FolderTree folder={root} value={value} onPick={onPick} />
      )}
    </div>
  );
}

const Note = ({ children }: { children: string }) => <p className="px-2 py-3 text-center text-faint">{children}</p>;

function FoundEntries({ root, value, query, onPick }: AssetCandidatesProps) {
  const found = collectAll(root).filter(({ asset }) => asset.name.toLowerCase().includes(query));
  if (found.length === 0) return <Note>无匹配结果</Note>;
  return found.map(({ asset: { id, name, ossKey }, folderPath }) => (
    <PickerRow key={id} isSelected={id === value} title={ossKey} onClick={() => onPick(id)}>
      <span className="flex-none text-faint">{folderPath || '/'}</span>
      <span className="truncate">{name}</span>
    </PickerRow>
  ));
}

function LocalCandidates(props: AssetCandidatesProps & { projectRoot: string }) {
  const { value, scope, kind, projectRoot, query, onPick } = props;
  const { tree } = useLocalFsTree(projectRoot);
  const { target, ...hover } = useHoverPreview();
  const ofKind = tree && filterTreeByKind(tree, kind);
  const folder = ofKind && (scope ? subtreeAt(ofKind, scope.dir) : ofKind);
  if (!folder || folder.children.length === 0) return <Note>暂无匹配文件</Note>;

  const toValue = (path: string) => (scope ? scopedAssetValue(path, scope.dir) : path);
  const found = flattenFiles(folder).filter(({ relativePath }) => relativePath.toLowerCase().includes(query));
  return (
    <>
      {!query && (
        <LocalFolderTree
          folder={folder}
          value={scope ? workRelativeAssetValue(value, scope.dir) : value}
          onPick={(path) => onPick(toValue(path))}
          {...hover}
        />
      )}
      {query && found.length === 0 && <Note>无匹配结果</Note>}
      {query &&
        found.map(({ name, relativePath }) => (
          <PickerRow
            key={relativePath}
            isSelected={toValue(relativePath) === value}
            title={toValue(relativePath)}
            onClick={() => onPick(toValue(relativePath))}
            onPointerEnter={(event) => hover.onHover(event, name, relativePath)}
            onPointerLeave={hover.onLeave}
          >
            <RowIcon src={getFileIconUrl(name, relativePath)} />
            <span className="truncate">{toValue(relativePath)}</span>
          </PickerRow>
        ))}
      <AssetHoverPreview projectRoot={projectRoot} target={target} />
    </>
  );
}

const SHOW_DELAY_MS = 220;
/** From row to row it follows at once. */
const SWITCH_DELAY_MS = 60;
const HIDE_DELAY_MS = 120;

function useHoverPreview(): Required<FileHover> & { target: HoverPreviewTarget | null } {
  const [target, setTarget] = useState<HoverPreviewTarget | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const later = (next: HoverPreviewTarget | null, delay: number) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setTarget(next), delay);
  };
  return {
    target,
    onHover({ currentTarget }: PointerEvent<HTMLElement>, name, relativePath) {
      const isVideo = matchesKindExtension(name, 'videos');
      const isShowable = isVideo || isStaticImageFile(name) || isAnimationAsset(name, relativePath);
      const rect = currentTarget.getBoundingClientRect();
      if (!isShowable) return later(null, 0);
      later(
        { name, relativePath, rect, kind: isVideo ? 'videos' : 'images' },
        target ? SWITCH_DELAY_MS : SHOW_DELAY_MS,
      );
    },
    onLeave: () => later(null, HIDE_DELAY_MS),
  };
}
