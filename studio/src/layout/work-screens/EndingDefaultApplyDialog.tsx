/*
 * Lets the user tick ending scenes in a searchable list and hands the ids of the ticked ones to
 * the parent. The search narrows what is listed and what the bulk buttons reach, but it doesn't
 * untick anything. Ticks are held here as ids until the primary button passes them to onApply.
 * Nothing in the work changes before that, and closing the dialog is left to the parent.
 */
import { useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { EndingSceneEntry } from './endingScreens.ts';

interface ApplyDialogProps {
  scenes: readonly EndingSceneEntry[];
  typeLabel: string;
  /**
   * Gets a fresh array, in the order the ids were selected. The primary button is disabled while
   * nothing is ticked, so the array has at least one id.
   */
  onApply: (sceneIds: string[]) => void;
  onClose: () => void;
}

const idsOf = (scenes: readonly EndingSceneEntry[]) => scenes.map(({ id }) => id);

/** Chooses the ending scenes that give up their own stage and follow the default again. */
export function EndingDefaultApplyDialog({ scenes, typeLabel, onApply, onClose }: ApplyDialogProps) {
  const { t } = useLanguage();
  const [search, setSearch] = useState('');
  // Holds ids, not entries, so ticks survive when the parent passes a rebuilt scenes array. Ids
  // whose scene has since gone from the array are not dropped: they still count in the footer and
  // still reach onApply, which has to cope with them.
  const [selected, setSelected] = useState<readonly string[]>([]);
  // Trimmed and lowercased, so " STORM" finds a scene labelled "storm". A blank search becomes an
  // empty string, which is part of any text, so all scenes are found.
  const query = search.trim().toLocaleLowerCase();
  // Label and chapter title are searched as one text, so a query may match either of them or run
  // across the space between them. The filter keeps the same entry objects, which the
  // includes(scene) test below relies on.
  const found = scenes.filter(({ label, chapterTitle }) =>
    `${label} ${chapterTitle}`.toLocaleLowerCase().includes(query),
  );
  // Ticked scenes are always listed, since they will be changed whether they match the search or not.
  const listed = scenes.filter((scene) => selected.includes(scene.id) || found.includes(scene));
  // Adds to the ticks without duplicates: with a and b ticked, adding b and c gives a, b, c. Ticks
  // outside the search results are kept, whereas the button for independent scenes replaces the
  // whole selection with matches from the results.
  const add = (ids: string[]) => setSelected([...new Set([...selected, ...ids])]);
  // The list is grouped by chapter title, not by chapter, so scenes of two chapters that share a
  // title stand under one heading.
  return (
    <DialogWindow
      title={t('ending_defaults.apply_title', '批量应用默认{type}排版', { type: typeLabel })}
      width={560}
      height="fit-content"
      onClose={onClose}
      footer={
        <>
          <span className="mr-auto text-muted">
            {t('ending_defaults.selected_count', '已选 {n} 个场景', { n: selected.length })}
          </span>
          <StudioButton onClick={onClose}>{t('ending_defaults.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" disabled={selected.length === 0} onClick={() => onApply([...selected])}>
            {t('ending_defaults.apply', '应用并跟随默认')}
          </StudioButton>
        </>
      }
    >
      <div className="flex flex-col gap-2">
        <p className="text-warn">
          {t(
            'ending_defaults.apply_warning',
            '将替换所选场景的整套舞台，包括排版和行为；清除独立舞台后持续跟随默认。未选场景不变，可撤销。',
          )}
        </p>
        <SearchField
          autoFocus
          placeholder={t('ending_defaults.search', '搜索场景或章节')}
          value={search}
          onChange={setSearch}
        />
        <div className="prop-actions">
          <StudioButton size="compact" onClick={() => add(idsOf(found))}>
            {t('ending_defaults.select_all', '全选筛选结果')}
          </StudioButton>
          <StudioButton size="compact" onClick={() => setSelected([])}>
            {t('ending_defaults.clear', '清空')}
          </StudioButton>
          <StudioButton size="compact" onClick={() => setSelected(idsOf(found.filter(({ isCustom }) => isCustom)))}>
            {t('ending_defaults.select_independent', '只选独立')}
          </StudioButton>
        </div>
        <div className="flex h-60 flex-col gap-2 overflow-y-auto rounded-md border border-line p-2">
          {listed.length === 0 && (
            <p className="panel-empty">{t('ending_defaults.no_results', '没有符合条件的场景')}</p>
          )}
          {[...new Set(listed.map(({ chapterTitle }) => chapterTitle))].map((chapterTitle) => (
            <div key={chapterTitle} role="group" aria-label={chapterTitle} className="flex flex-col">
              <h3 className="text-xs text-faint">{chapterTitle}</h3>
              {listed
                .filter((scene) => scene.chapterTitle === chapterTitle)
                .map(({ id, label, isCustom }) => (
                  <Checkbox
                    key={id}
                    checked={selected.includes(id)}
                    onChange={(isOn) => (isOn ? add([id]) : setSelected(selected.filter((other) => other !== id)))}
                  >
                    <span className="flex-1 truncate">{label}</span>
                    <span className={isCustom ? 'text-xs text-accent' : 'text-xs text-faint'}>
                      {isCustom
                        ? t('ending_defaults.independent', '独立舞台')
                        : t('ending_defaults.inherited', '跟随默认')}
                    </span>
                  </Checkbox>
                ))}
            </div>
          ))}
        </div>
      </div>
    </DialogWindow>
  );
}
