/*
 * Shows the file linked to a setting on a button, which opens a searchable list to pick another
 * and also takes drops. The value comes in through props, and a pick or a drop reports the next
 * one through `onChange`. `useLink` turns the value into a label, a missing flag and perhaps a
 * thumbnail, while `useAssetDrop` supplies the drag handlers and the border state. Both depend on
 * `projectRoot`: with one, values are checked as paths and disk files can be imported; without
 * one, the value is looked up by asset id in `root`.
 */
import { Popover } from '@base-ui/react/popover';
import clsx from 'clsx';
import { ChevronDown } from 'lucide-react';
import { type DragEvent, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { nameFinder, type PloqAssetFolder } from '#schema';
import { topDialogZIndex } from '#studio/components/dialog/layers.ts';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useWindowDocument } from '#studio/components/windowDocument.ts';
import { joined, translate, type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { resolveBrowserPloqSidecar, subscribeBrowserPloqSidecars } from '#studio/state/bundle/sidecars.ts';
import { getCloudDraftManifest } from '#studio/state/downloads/cloudDrafts.ts';
import { matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import { importFiles } from '#studio/state/files/importFile.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { diskPathsOf } from './assetDrag.ts';
import { AssetCandidates } from './AssetCandidates.tsx';
import { useClipName } from './clipName.ts';
import { collectAll } from './collectAll.ts';
import { flattenFiles, scopedAssetValue, workRelativeAssetValue } from './fsTree.ts';
import { PathLabel } from './PathLabel.tsx';
import { useLocalFsTree } from './useLocalFsTree.ts';

/**
 * Each value is also the ending of the drag type `text/vts-asset-kind-…`, so a new kind must be
 * spelled as the drag sources write it, or drops of project assets never match.
 */
export type AssetPickerKind = 'videos' | 'images' | 'audios' | 'lottie' | 'pag' | 'animation';

export interface AssetScope {
  /** Values are paths below this folder of the project, by default below the project folder. */
  dir?: string | undefined;
  /** The names of the files that an extension contains. */
  knownRefs?: readonly string[];
}

export interface VideoAssetPickerProps {
  /** The work's own list of assets, for works without a project folder. */
  root: PloqAssetFolder;
  /** The file's path, or its asset id if the work has no project folder. */
  value: string;
  onChange: (value: string) => void;
  kind?: AssetPickerKind;
  searchPlaceholder?: string;
  emptyLabel?: string;
  scope?: AssetScope | undefined;
  /**
   * Names the button that calls `onReset`. It appears only beside the notice of a missing file,
   * and only if `onReset` is given.
   */
  resetLabel?: string;
  onReset?: () => void;
}

const searchPlaceholders = (t: TranslateFn): Partial<Record<AssetPickerKind, string>> => ({
  audios: t('inspector.interaction.bgm_search_placeholder', '搜索音频资源...'),
  images: t('assetPicker.search_images', '搜索图片资源...'),
});

/** Picks a file of the work for a setting. In spite of the name, it can also offer pictures, sounds or animations. */
export function VideoAssetPicker(props: VideoAssetPickerProps) {
  const { t } = useLanguage();
  // `kind` must come before `searchPlaceholder`, whose default reads it. Kinds without a text of
  // their own get the one for videos.
  const {
    value,
    onChange,
    kind = 'videos',
    searchPlaceholder = searchPlaceholders(t)[kind] ?? t('assetPicker.search_videos', '搜索视频资源...'),
  } = props;
  const { document } = useWindowDocument();
  const openRoot = useProjectRoot();
  // Outside the desktop app this is null even if a root is open, which switches the link, the list
  // and the drops to work without a project folder.
  const projectRoot = isDesktopRuntime() ? openRoot : null;
  const link = useLink(props, projectRoot);
  const clipName = useClipName(value);
  const [isOpen, setIsOpen] = useState(false);
  const [query, setQuery] = useState('');
  // `kind` follows the spread so that its default wins over an undefined prop. Otherwise the drop
  // would look for a drag type ending in "undefined".
  const { drag, ...dropHandlers } = useAssetDrop({ ...props, kind }, projectRoot);

  const pick = (next: string) => {
    onChange(next);
    setIsOpen(false);
  };
  return (
    <div className="flex w-full min-w-0 flex-col gap-1">
      <Popover.Root
        open={isOpen}
        onOpenChange={(open) => {
          setIsOpen(open);
          if (!open) setQuery('');
        }}
      >
        <Popover.Trigger
          {...dropHandlers}
          className={clsx(
            'studio-input flex items-center gap-1.5 text-left',
            !value && 'text-faint italic',
            drag === 'valid' && 'border-ok!',
            drag === 'invalid' && 'border-err!',
          )}
          title={link.label}
        >
          {link.thumbnail && (
            <img
              key={link.thumbnail}
              src={link.thumbnail}
              alt=""
              loading="lazy"
              className="size-5 flex-none rounded-sm object-cover"
              onError={(event) => (event.currentTarget.style.visibility = 'hidden')}
            />
          )}
          <PathLabel path={clipName ?? link.label} />
          <ChevronDown size={12} className="flex-none text-muted" />
        </Popover.Trigger>
        <Popover.Portal container={document.body}>
          <Popover.Positioner
            align="start"
            sideOffset={4}
            collisionPadding={8}
            style={{ zIndex: Math.max(12010, topDialogZIndex() + 1) }}
          >
            <Popover.Popup className="popover-panel flex max-h-[360px] w-[280px] max-w-[90vw] flex-col">
              <div className="flex-none border-b border-line p-2">
                <SearchField
                  placeholder={searchPlaceholder}
                  clearLabel={t('assetPicker.clear_search', '清除')}
                  value={query}
                  onChange={setQuery}
                />
              </div>
              <AssetCandidates {...props} kind={kind} projectRoot={projectRoot} query={query} onPick={pick} />
            </Popover.Popup>
          </Popover.Positioner>
        </Popover.Portal>
      </Popover.Root>
      {link.isMissing && (
        <div className="flex items-center justify-between gap-2 text-xs text-err">
          {t('assetPicker.missing', '关联的资源已不存在')}
          {props.onReset && (
            <StudioButton variant="ghost" size="compact" onClick={props.onReset}>
              {props.resetLabel ?? t('inspector.extView.reset_default', '重置为默认值')}
            </StudioButton>
          )}
        </div>
      )}
    </div>
  );
}

interface Link {
  label: string;
  isMissing: boolean;
  thumbnail?: string | undefined;
}

/** Describes the linked file: its label, its thumbnail, and whether it is missing. */
function useLink(props: VideoAssetPickerProps, projectRoot: string | null): Link {
  const { t } = useLanguage();
  const { value, root, scope, kind, emptyLabel = t('assetPicker.none', '— 未关联 —') } = props;
  const { tree } = useLocalFsTree(projectRoot);
  const findFile = useMemo(() => nameFinder(tree ? flattenFiles(tree).map((file) => file.relativePath) : []), [tree]);
  const path = workRelativeAssetValue(value, scope?.dir);
  // The subscription describes the link again when the address of a sidecar changes.
  const bundleUrl = useSyncExternalStore(subscribeBrowserPloqSidecars, () => resolveBrowserPloqSidecar(path));
  // This return has to stay below the hooks, because React needs the same hooks in each render,
  // with or without a value.
  if (!value) return { label: emptyLabel, isMissing: false };
  const isBroughtAlong = scope?.knownRefs?.includes(value) === true;

  // `address` is a function so that no address is worked out for other kinds or for a missing
  // file.
  const withThumbnail = (link: Link, address: () => string | undefined): Link =>
    kind === 'images' && !link.isMissing ? { ...link, thumbnail: address() } : link;
  if (!projectRoot) {
    const entry = collectAll(root).find(({ asset }) => asset.id === value);
    // With a scope folder, an entry in `root` doesn't count as proof, since the value is then a
    // path and not an id. Only a known name or a sidecar does.
    const isMissing = !isBroughtAlong && !bundleUrl && (scope?.dir !== undefined || !entry);
    // An asset "a.mp4" in the folder "Intro" reads "Intro/a.mp4". At the top level the empty
    // folder path is filtered out, which leaves "a.mp4" without a leading slash.
    const label = entry
      ? [entry.folderPath, entry.asset.name].filter(Boolean).join('/')
      : t('assetPicker.gone', '资源已不存在');
    return withThumbnail({ label: scope || bundleUrl ? value : label, isMissing }, () => bundleUrl || entry?.asset.url);
  }

  const isListed = isBroughtAlong || Object.hasOwn(getCloudDraftManifest(projectRoot)?.assets ?? {}, value);
  // Without a tree nothing is reported as missing, so the notice doesn't show up before the files
  // are known. The value is searched for both as it is stored and as a path that takes the scope
  // folder into account.
  const isPresent = !tree || isListed || Boolean(findFile(value) ?? findFile(path));
  return withThumbnail({ label: value, isMissing: !isPresent }, () =>
    isBroughtAlong && !scope?.dir ? undefined : projectAssetUrl(projectRoot, path),
  );
}

const REFUSED_FLASH_MS = 800;

type DropInput = Pick<VideoAssetPickerProps, 'onChange' | 'scope'> & { kind: AssetPickerKind };

/** Links a dropped asset of the work, or a file dropped from the disk, if it is of the right kind. */
function useAssetDrop({ onChange, scope, kind }: DropInput, projectRoot: string | null) {
  const [drag, setDrag] = useState<'idle' | 'valid' | 'invalid'>('idle');
  const flash = useRef<ReturnType<typeof setTimeout>>(undefined);
  // The cleanup reads the ref at unmount, so it stops the timer that was set last.
  useEffect(() => () => clearTimeout(flash.current), []);
  // While a drag is over the page, the browser reveals only the types and not the data, which is
  // why the kind is a type of its own. Disk files match at this point whatever they are; their
  // names are checked after the drop.
  const isMatch = ({ types }: DataTransfer) => types.includes(`text/vts-asset-kind-${kind}`) || types.includes('Files');
  const refuse = () => {
    setDrag('invalid');
    flash.current = setTimeout(() => setDrag('idle'), REFUSED_FLASH_MS);
  };

  /** Imports all dropped files if any of them is of the wanted kind, and links the first one of that kind. */
  async function importDropped(files: readonly File[], folder: string): Promise<void> {
    const isWanted = ({ name }: File) => matchesKindExtension(name, kind);
    if (!files.some(isWanted)) return refuse();
    // The sort is stable and works on a copy. For images, [a.mp4, b.png, c.png] becomes [b.png,
    // c.png, a.mp4], so the import starts with a file that can be linked.
    const wantedFirst = files.toSorted((a, b) => Number(isWanted(b)) - Number(isWanted(a)));
    const { first, failed } = await importFiles(
      diskPathsOf(wantedFirst),
      scope?.dir ? `${folder}/${scope.dir}` : folder,
    );
    // Linking and the error notice are independent, so an import that fails in part can do both.
    if (first) onChange(first);
    if (failed.length > 0) {
      const reason = joined(failed);
      notify('error', translate('canvas.card.import_failed', '外部素材导入失败: {reason}', { reason }));
    }
  }

  return {
    drag,
    onDragOver(event: DragEvent) {
      const { dataTransfer } = event;
      if (!dataTransfer.types.some((type) => type === 'text/vts-asset-id' || type === 'Files')) return;
      // Without this call the browser would not allow a drop here. Drags of other types have
      // returned above and go on to the parent elements.
      event.preventDefault();
      event.stopPropagation();
      // After "none" the browser fires no drop event but a leave event, which resets the border.
      dataTransfer.dropEffect = isMatch(dataTransfer) ? 'copy' : 'none';
      setDrag(isMatch(dataTransfer) ? 'valid' : 'invalid');
    },
    onDragLeave: () => setDrag('idle'),
    onDrop(event: DragEvent) {
      event.preventDefault();
      event.stopPropagation();
      setDrag('idle');
      // The files and the id are read before any asynchronous work, because the browser empties
      // the drag data once the handler has returned.
      const files = [...event.dataTransfer.files];
      const assetId = event.dataTransfer.getData('text/vts-asset-id');
      // If there is a scope folder and the value comes back equal to the id, the asset is treated
      // as lying outside that folder and is refused below.
      const value = scopedAssetValue(assetId, scope?.dir);
      // Files take precedence over an asset id, but only with a project folder to import them
      // into. Without one, a drop that has only files changes nothing.
      if (files.length > 0 && projectRoot) {
        importDropped(files, projectRoot).catch((error: unknown) => notify('error', errorText(error)));
      } else if (assetId && isMatch(event.dataTransfer) && (!scope?.dir || value !== assetId)) {
        onChange(value);
      } else if (assetId) refuse();
    },
  };
}
