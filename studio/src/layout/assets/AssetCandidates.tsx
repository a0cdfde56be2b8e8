/*
 * Draws the choices of an asset picker and hands the chosen one to `onPick`. Without a project
 * root they come from the work's own asset list and the value is an asset id. With one they come
 * from the folder on disk and the value is a path, or one of the references that the scope already
 * knows. The query is normalised once at the top, and the lists below compare it with names put
 * through the same `nameKey`. Without a query a tree is shown, with one a flat list of matches.
 */
import { RowsInView } from '#studio/components/RowsInView.tsx';
import { nameKey } from '#schema';
import { AssetHoverPreview } from './AssetHoverPreview.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { matchesKindExtension, ownFilesFirst } from '#studio/state/files/assetKinds.ts';
import { collectAll } from './collectAll.ts';
import { getFileIconUrl } from './fileIcons.ts';
import { FolderTree, LocalFolderTree, PickerRow, RowIcon } from './FolderTrees.tsx';
import { filterTreeByKind, flattenFiles, scopedAssetValue, subtreeAt, workRelativeAssetValue } from './fsTree.ts';
import { PathLabel } from './PathLabel.tsx';
import { useAssetHoverPreview } from './useAssetHoverPreview.ts';
import { useLocalFsTree } from './useLocalFsTree.ts';
import type { VideoAssetPickerProps } from './VideoAssetPicker.tsx';

interface AssetCandidatesProps extends Pick<VideoAssetPickerProps, 'root' | 'value' | 'scope'> {
  kind: string;
  projectRoot: string | null;
  query: string;
  onPick: (value: string) => void;
}

/** The list in the asset picker: a tree of folders, or the results of a search. */
export function AssetCandidates(props: AssetCandidatesProps) {
  const { t } = useLanguage();
  const { root, value, projectRoot, onPick } = props;
  // Trimming comes first, so spaces alone don't count as a search and the tree stays.
  const query = nameKey(props.query.trim());
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-auto p-1">
      {!query && (
        <PickerRow isSelected={!value} className="text-muted italic" onClick={() => onPick('')}>
          {t('assetPicker.none', '— 未关联 —')}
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

function NothingFound() {
  const { t } = useLanguage();
  return <Note>{t('assetPicker.no_match', '无匹配结果')}</Note>;
}

function FoundEntries({ root, value, query, onPick }: AssetCandidatesProps) {
  // Only the asset's own name is searched. The folder path is shown in the row but doesn't count,
  // so an asset "b" in the folder "a" isn't found by "a".
  const found = collectAll(root).filter(({ asset }) => nameKey(asset.name).includes(query));
  if (found.length === 0) return <NothingFound />;
  return found.map(({ asset: { id, name, ossKey }, folderPath }) => (
    <PickerRow key={id} isSelected={id === value} title={ossKey} onClick={() => onPick(id)}>
      <span className="flex-none text-faint">{folderPath || '/'}</span>
      <span className="truncate">{name}</span>
    </PickerRow>
  ));
}

function LocalCandidates(props: AssetCandidatesProps & { projectRoot: string }) {
  const { t } = useLanguage();
  const { value, scope, kind, projectRoot, query, onPick } = props;
  const { tree } = useLocalFsTree(projectRoot);
  const { hoverTarget, onHover, onLeave } = useAssetHoverPreview();
  // While there is no tree, the falsy value passes through this line and the next, and `hasFiles`
  // is false.
  const ofKind = tree && filterTreeByKind(tree, kind);
  const folder = ofKind && (scope?.dir ? subtreeAt(ofKind, scope.dir) : ofKind);
  // Known references are offered only when the scope has no folder of its own, and only if their
  // extension fits the kind: with the kind "images", "badge.png" stays and "clip.mp4" goes.
  const broughtAlong = scope?.dir ? [] : (scope?.knownRefs ?? []).filter((name) => matchesKindExtension(name, kind));
  const hasFiles = folder !== undefined && folder !== null && folder.children.length > 0;
  // Known references alone are enough to go on, so this note needs both sources to be empty.
  if (!hasFiles && broughtAlong.length === 0) return <Note>{t('assetPicker.no_files', '暂无匹配文件')}</Note>;

  // Rows hold project-relative paths, while `value` has the form that the scope asks for. Matches
  // are therefore converted here before they are compared, shown or picked. The folder tree works
  // the other way round: it gets `value` as a project-relative path and converts only what is
  // picked.
  const toValue = (path: string) => scopedAssetValue(path, scope?.dir);
  const files = hasFiles ? ownFilesFirst(flattenFiles(folder), ({ relativePath }) => relativePath) : [];
  // The whole path is searched here, so the name of a folder finds the files in it.
  const found = files.filter(({ relativePath }) => nameKey(relativePath).includes(query));
  // With an empty query `includes('')` holds for each name, so all these references stand above
  // the tree.
  const foundAlong = broughtAlong.filter((name) => nameKey(name).includes(query));
  return (
    <>
      {foundAlong.map((name) => (
        <PickerRow key={name} isSelected={name === value} title={name} onClick={() => onPick(name)}>
          <RowIcon src={getFileIconUrl(name, name)} />
          <span className="truncate">{name}</span>
          <span className="ml-auto flex-none text-faint">{t('assetPicker.of_extension', '扩展自带')}</span>
        </PickerRow>
      ))}
      {!query && hasFiles && (
        <LocalFolderTree
          folder={folder}
          value={workRelativeAssetValue(value, scope?.dir)}
          onPick={(path) => onPick(toValue(path))}
          {...{ onHover, onLeave }}
        />
      )}
      {query && found.length + foundAlong.length === 0 && <NothingFound />}
      {query && (
        <RowsInView rows={found}>
          {(file) => (
            <PickerRow
              key={file.relativePath}
              isSelected={toValue(file.relativePath) === value}
              title={toValue(file.relativePath)}
              onClick={() => onPick(toValue(file.relativePath))}
              onPointerEnter={(event) => onHover(event, file)}
              onPointerLeave={onLeave}
            >
              <RowIcon src={getFileIconUrl(file.name, file.relativePath)} />
              <PathLabel path={toValue(file.relativePath)} />
            </PickerRow>
          )}
        </RowsInView>
      )}
      <AssetHoverPreview projectRoot={projectRoot} target={hoverTarget} />
    </>
  );
}
