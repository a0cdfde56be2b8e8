import { useState } from 'react';
import type { PloqProp } from '#schema';
import { DialogWindow } from '#studio/components/dialog/index.ts';
import { RowSelect } from '#studio/components/inputs/index.ts';
import { PropertyRow } from '#studio/components/inspector/index.ts';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { newClue } from './presets.ts';

const CATEGORIES = [
  { value: 'physical', label: '核心物证 (Physical)' },
  { value: 'testimony', label: '人证口供 (Testimony)' },
  { value: 'timeline', label: '时间线线索 (Timeline)' },
] as const;

const EMPTY = { name: '', characters: '', description: '' };

/** Keeps what was typed while it is closed. */
export function CreatePropModal({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  const { edit } = useOpenWork();
  const [texts, setTexts] = useState(EMPTY);
  const [category, setCategory] = useState<PloqProp['category']>('physical');
  if (!isOpen) return null;

  const create = () => {
    const name = texts.name.trim();
    if (!name) return void notify('error', '请输入线索或物证名称');
    const relatedCharacters = texts.characters
      .split(/[,，]/)
      .map((character) => character.trim())
      .filter(Boolean);
    const prop = newClue(`prop-${Date.now()}-${randomDigits(6)}`, {
      name,
      category,
      relatedCharacters,
      description: texts.description.trim(),
    });
    if (!edit((work) => ({ ...work, variables: { ...work.variables, props: [...work.variables.props, prop] } })))
      return;
    notify('success', `已成功录入物证「${name}」`);
    setTexts(EMPTY);
    onClose();
  };
  const field = (name: keyof typeof EMPTY, label: string) => ({
    className: 'studio-input',
    'aria-label': label,
    value: texts[name],
    onChange: (event: { target: { value: string } }) => setTexts({ ...texts, [name]: event.target.value }),
  });
  return (
    <DialogWindow
      title="录入案情物证 / 线索"
      width={420}
      height="fit-content"
      onClose={onClose}
      footer={
        <>
          <StudioButton onClick={onClose}>取消</StudioButton>
          <StudioButton variant="primary" onClick={create}>
            确认录入
          </StudioButton>
        </>
      }
    >
      <div className="prop-rows">
        <PropertyRow label="物证名称">
          <input {...field('name', '物证名称')} autoFocus placeholder="如：带血的裁纸刀 / 凶器螺丝钉" />
        </PropertyRow>
        <PropertyRow label="线索类别">
          <RowSelect ariaLabel="线索类别" options={CATEGORIES} value={category} onChange={setCategory} />
        </PropertyRow>
        <PropertyRow label="关联嫌疑人">
          <input {...field('characters', '关联嫌疑人')} placeholder="如：露比, 市长 (逗号分隔)" />
        </PropertyRow>
        <PropertyRow label="勘验证词 / 说明">
          <textarea
            {...field('description', '勘验证词 / 说明')}
            rows={3}
            placeholder="在此记录案发现场发现该线索的具体细节..."
          />
        </PropertyRow>
      </div>
    </DialogWindow>
  );
}
