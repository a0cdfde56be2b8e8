/*
 * Builds the dropdown for the star map's background: an uploaded picture, a solid colour or a
 * preset. An entry that patches the map carries its own `run`, which ends in `change`, and
 * `change` hands the patch and a notice text to the shared edit hook. The upload entry has no
 * `run`. It clicks a hidden file input instead, whose change event starts `upload`, and the map is
 * patched only after the picture has been brought into the project.
 */
import { Palette } from 'lucide-react';
import { useRef } from 'react';
import type { PloqButtonConfig } from '#schema';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { importFiles } from '#studio/state/files/importFile.ts';
import { patchStarMap } from '#studio/state/star-map/edits.ts';
import { STARMAP_PRESETS } from '#studio/state/star-map/model.ts';
import { useStarChartEdits } from './useStarChartEdits.ts';

/**
 * Each key is both the menu entry's id and its text key under `starchart.background.`, so a new
 * colour needs a text of the same name. The value goes into `bgColor` as it stands.
 */
const SOLID_COLORS = {
  navy: '#080c18',
  graphite: '#121214',
  film: '#1c1410',
  cyber: '#05010f',
  transparent: 'transparent',
};

/**
 * Keyed by the ids of `STARMAP_PRESETS`. These names follow the translated label in brackets,
 * whatever the language.
 */
const PRESET_NAMES = { classic: 'Classic', minimal: 'Minimal', film: 'Warm Film', neon: 'Neon Cyber' };

/** The menu for the chart's background. Its presets change other parts of the look too. */
export function StarChartBackgroundMenu({ starMap }: { starMap: PloqButtonConfig }) {
  const { t } = useLanguage();
  const text = (key: string, values?: TextValues) => t(`starchart.background.${key}`, '', values);
  const { projectRoot } = useOpenWork();
  const { edit } = useStarChartEdits();
  const chooser = useRef<HTMLInputElement>(null);
  // The patch is applied to the work that `edit` passes in, not to this render's `starMap`, so an
  // upload that finishes late does not write back old values.
  const change = (patch: Partial<PloqButtonConfig>, notice: string) =>
    edit((latest) => patchStarMap(latest, patch), notice);

  const upload = async (file: File) => {
    try {
      // A failed copy throws here, before `change` runs, so the map keeps its former background
      // and the user sees only the error notice.
      const bgImageAssetId = await copyIntoProject(file, projectRoot);
      change({ bgType: 'image', bgImageAssetId }, text('set_image', { name: file.name }));
    } catch (error) {
      notify('error', text('import_failed', { reason: errorText(error) }));
    }
  };

  // A missing mode counts as cover, so the first toggle then sets 'contain'.
  const isContained = starMap.bgScaleMode === 'contain';
  const imageItems = [
    {
      id: 'action-toggle-scale',
      label: text('scale', { mode: text(isContained ? 'contain' : 'cover') }),
      hint: text('scale_hint'),
      // The label names the present mode while the click sets the other: under 'contain' the entry
      // writes 'cover'.
      run: () =>
        change({ bgScaleMode: isContained ? 'cover' : 'contain' }, text(isContained ? 'set_cover' : 'set_contain')),
    },
    {
      id: 'action-remove-image',
      label: text('remove'),
      danger: true,
      // The patch leaves out `bgImageAssetId`. The type alone hides the two image entries, since
      // they need both the type 'image' and an asset.
      run: () => change({ bgType: 'none' }, text('removed')),
    },
  ];
  const items: (DropdownMenuItem & { run?: () => void })[] = [
    { id: 'h-image', label: text('image'), header: true },
    { id: 'action-upload', label: text('upload') },
    ...(starMap.bgType === 'image' && starMap.bgImageAssetId ? imageItems : []),
    { id: 'sep-img', separator: true },
    { id: 'h-solid', label: text('solid'), header: true },
    ...Object.entries(SOLID_COLORS).map(([id, color]) => ({
      id,
      label: `${text(id)} (${color === 'transparent' ? 'Blur' : color})`,
      hint:
        starMap.bgType === 'none' && starMap.bgColor === color ? t('starchart.viewport.bg_current', '当前') : undefined,
      // Sets the type as well, or a picture would stay the chosen background. The hint above needs
      // both fields too, so no colour is marked as current while a picture is shown.
      run: () => change({ bgType: 'none', bgColor: color }, text('set_color', { name: text(id) })),
    })),
    { id: 'sep-1', separator: true },
    { id: 'h-presets', label: text('presets'), header: true },
    ...STARMAP_PRESETS.map(({ id, labelKey, patch }) => ({
      id: `preset-${id}`,
      label: `${t(labelKey)} (${PRESET_NAMES[id]})`,
      // `bgType` comes after the spread, so it wins over a type in the preset's own patch.
      run: () => change({ ...patch, bgType: 'none' }, text('set_preset', { name: t(labelKey) })),
    })),
  ];
  return (
    <>
      <DropdownMenu
        align="end"
        items={items}
        onPick={(id) =>
          id === 'action-upload' ? chooser.current?.click() : items.find((item) => item.id === id)?.run?.()
        }
        trigger={
          <StudioButton variant="ghost" size="compact" title={text('menu_hint')}>
            <Palette /> {text('menu')}
          </StudioButton>
        }
      />
      <input
        ref={chooser}
        type="file"
        hidden
        accept="image/*,.png,.jpg,.jpeg,.webp"
        onChange={({ currentTarget: input }) => {
          // Undefined if no file was chosen. The `File` is taken before the input is emptied, so
          // the running upload keeps it.
          const file = input.files?.[0];
          if (file) void upload(file);
          // Empties the input, since the browser reports no change when the same file is chosen again.
          input.value = '';
        }}
      />
    </>
  );
}

/** Copies a picture into the project, and returns its path. Without a project folder, returns the file's name. */
async function copyIntoProject(file: File, projectRoot: string | null): Promise<string> {
  // The bridge is asked for only in the desktop runtime, and a copy needs a folder to go to.
  if (!projectRoot || !isDesktopRuntime()) return file.name;
  const path = getProjectBridge().getPathForFile(file);
  // An empty path skips the import and leaves `copy` falsy, which ends in the error below.
  const copy = path && (await importFiles([path], projectRoot)).first;
  // The file's name is the error's message, so that `upload` can give it as the reason in its
  // notice.
  if (!copy) throw new Error(file.name);
  return copy;
}
