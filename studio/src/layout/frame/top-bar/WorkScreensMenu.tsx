/*
 * Draws a top-bar dropdown with three fixed rows and hands the id of the picked row straight to
 * focusWorkScreen. The row ids double as the WorkScreen values, so the cast in onPick holds only
 * while the two sets agree, and the compiler will not notice a row whose id is not one of them.
 * The component keeps no state of its own, and disabled reaches only the trigger button, not the
 * rows.
 */
import { CircleCheck, LayoutTemplate, Play, RotateCcw } from 'lucide-react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { focusWorkScreen, type WorkScreen } from '#studio/state/view/workScreens.ts';

/** Leads to the screens that frame the story: before it starts, and after its good and bad endings. */
export function WorkScreensMenu({ disabled = false }: { disabled?: boolean }) {
  // Each text passes its dictionary key together with the Chinese wording.
  const { t } = useLanguage();
  return (
    <DropdownMenu
      minWidth={220}
      items={[
        {
          id: 'start',
          icon: <Play />,
          label: t('left_sidebar.work_screens.start', '开始画面'),
          hint: t('topbar.work_screens.start_hint', '封面与开始按钮'),
        },
        {
          id: 'good',
          icon: <CircleCheck />,
          label: t('left_sidebar.work_screens.good', '好结局画面'),
          hint: t('topbar.work_screens.good_hint', '通关时'),
        },
        {
          id: 'bad',
          icon: <RotateCcw />,
          label: t('left_sidebar.work_screens.bad', '坏结局画面'),
          hint: t('topbar.work_screens.bad_hint', '失败时'),
        },
      ]}
      onPick={(id) => focusWorkScreen(id as WorkScreen)}
      trigger={
        <StudioButton
          variant="ghost"
          size="compact"
          className="top-bar-yielding"
          disabled={disabled}
          title={t('topbar.work_screens.tooltip', '编辑开始画面与好/坏结局画面')}
        >
          <LayoutTemplate />
          <span>{t('topbar.work_screens.label', '开始与结局画面')}</span>
        </StudioButton>
      }
    />
  );
}
