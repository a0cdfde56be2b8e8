/*
 * Shows a dropdown of sticker types and adds the picked one to the open stage. An item's id is the
 * entity type itself, so the id that a pick returns goes straight to the session's `addEntity`.
 * The caller supplies the trigger and may change the menu's placement and width.
 */
import type { StageEntityType } from '#schema';
import { DropdownMenu, type DropdownMenuProps } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getStageSession } from '#studio/layout/stage/session/session.ts';
import { StageEntityIcon } from './entities/StageEntityIcon.tsx';

const kind = (id: StageEntityType, label: string): DropdownMenuItem => ({
  id,
  label,
  icon: <StageEntityIcon type={id} size={13} />,
});

/**
 * The defaults stand before the spread, so a given prop wins: the pane's header gets a width of
 * 220, while the end of the sticker list passes just a trigger and keeps 240. A prop passed as
 * undefined replaces its default too.
 */
export function AddStickerMenu(menu: Pick<DropdownMenuProps, 'trigger' | 'align' | 'sideOffset' | 'minWidth'>) {
  const { t } = useLanguage();
  return (
    <DropdownMenu
      align="center"
      sideOffset={6}
      minWidth={240}
      {...menu}
      items={[
        { id: 'hdr-interactive', header: true, label: t('stage.palette.group_atomic', '画面分支与交互') },
        kind('button', t('stage.palette.button_label', '按钮贴片')),
        kind('progress', t('stage.palette.progress_label', '进度条')),
        kind('polygon', t('stage.palette.polygon_label', '异形热区贴片')),
        { id: 'sep-1', separator: true },
        { id: 'hdr-anim', header: true, label: t('stage.palette.group_anim', '视效与动效贴片') },
        kind('image', t('stage.palette.image_label', '图片道具贴片')),
        kind('video', t('stage.palette.video_label', '视频贴片')),
        kind('pag', t('stage.palette.pag_label', 'PAG 影视级动效')),
        kind('lottie', t('stage.palette.lottie_label', 'Lottie 矢量动效')),
        { id: 'sep-2', separator: true },
        { id: 'hdr-layout', header: true, label: t('stage.palette.group_canvas', '排版基准') },
        kind('canvas', t('stage.palette.canvas_label', '画布托盘组件')),
      ]}
      onPick={(type) => getStageSession().addEntity(type as StageEntityType)}
    />
  );
}
