import { Palette } from 'lucide-react';
import { useRef } from 'react';
import type { PloqButtonConfig } from '#schema';
import { DropdownMenu, type DropdownMenuItem } from '#studio/components/dropdown/index.ts';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { importFiles } from '#studio/state/files/importFile.ts';
import { patchStarMap } from '#studio/state/star-map/edits.ts';
import { STARMAP_PRESETS } from '#studio/state/star-map/model.ts';
import { useStarChartEdits } from './useStarChartEdits.ts';

const SOLID_COLORS = [
  { id: 'bg-navy', name: '纯黑夜幕', color: '#080c18' },
  { id: 'bg-graphite', name: '深灰石墨', color: '#121214' },
  { id: 'bg-dark-film', name: '胶片暗调', color: '#1c1410' },
  { id: 'bg-cyber', name: '赛博暗夜', color: '#05010f' },
  { id: 'bg-transparent', name: '半透磨砂', color: 'transparent' },
];

const PRESET_NAMES = { classic: 'Classic', minimal: 'Minimal', film: 'Warm Film', neon: 'Neon Cyber' };

/** Changes the chart's background in a click. */
export function StarChartBackgroundMenu({ starMap }: { starMap: PloqButtonConfig }) {
  const { projectRoot } = useOpenWork();
  const { edit } = useStarChartEdits();
  const chooser = useRef<HTMLInputElement>(null);
  const change = (patch: Partial<PloqButtonConfig>, notice: string) =>
    edit((latest) => patchStarMap(latest, patch), notice);

  const upload = async (file: File) => {
    try {
      const bgImageAssetId = await copyIntoProject(file, projectRoot);
      change({ bgType: 'image', bgImageAssetId }, `已设置路径图背景图片: ${file.name}`);
    } catch (error) {
      notify('error', `导入图片失败: ${errorText(error)}`);
    }
  };

  const isContained = starMap.bgScaleMode === 'contain';
  const imageItems = [
    {
      id: 'action-toggle-scale',
      label: `填充: ${isContained ? '完整包含' : '等比覆盖'}`,
      hint: '点击切换',
      run: () =>
        change(
          { bgScaleMode: isContained ? 'cover' : 'contain' },
          `已切换背景填充: ${isContained ? '等比覆盖 (Cover)' : '完整包含 (Contain)'}`,
        ),
    },
    {
      id: 'action-remove-image',
      label: '移除背景图片',
      danger: true,
      run: () => change({ bgType: 'none' }, '已移除背景图片，恢复纯色底板'),
    },
  ];
  const items: (DropdownMenuItem & { run?: () => void })[] = [
    { id: 'h-image', label: '自定义图片背景', header: true },
    { id: 'action-upload', label: '上传本地背景图...' },
    ...(starMap.bgType === 'image' && starMap.bgImageAssetId ? imageItems : []),
    { id: 'sep-img', separator: true },
    { id: 'h-solid', label: '纯色底色', header: true },
    ...SOLID_COLORS.map(({ id, name, color }) => ({
      id,
      label: `${name} (${color === 'transparent' ? 'Blur' : color})`,
      hint: starMap.bgType === 'none' && starMap.bgColor === color ? '当前' : undefined,
      run: () => change({ bgType: 'none', bgColor: color }, `已切换路径图背景: ${name}`),
    })),
    { id: 'sep-1', separator: true },
    { id: 'h-presets', label: '整套风格预设', header: true },
    ...STARMAP_PRESETS.map(({ id, label, patch }) => ({
      id: `preset-${id}`,
      label: `${label} (${PRESET_NAMES[id]})`,
      run: () => change({ ...patch, bgType: 'none' }, `已应用路径图预设: ${label}`),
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
          <StudioButton variant="ghost" size="compact" title="快速切换路径图背景底色与风格">
            <Palette /> 换背景
          </StudioButton>
        }
      />
      <input
        ref={chooser}
        type="file"
        hidden
        accept="image/*,.png,.jpg,.jpeg,.webp"
        onChange={({ currentTarget: input }) => {
          const file = input.files?.[0];
          if (file) void upload(file);
          // So that the same file can be chosen again.
          input.value = '';
        }}
      />
    </>
  );
}

/** Without a project folder the picture is known by its name alone. */
async function copyIntoProject(file: File, projectRoot: string | null): Promise<string> {
  if (!projectRoot || !isDesktopRuntime()) return file.name;
  const path = getProjectBridge().getPathForFile(file);
  const copy = path && (await importFiles([path], projectRoot)).first;
  if (!copy) throw new Error(file.name);
  return copy;
}
