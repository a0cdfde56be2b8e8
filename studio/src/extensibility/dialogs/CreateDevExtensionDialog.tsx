/*
 * Collects and checks the input for a new extension in development, then hands it to the caller.
 * The folder name is derived from the display name until the author types into its own field; from
 * then on the typed text stands. One condition, worked out on each render, governs both the create
 * button and the Enter key. The form is mounted only while the dialog is open, so its state starts
 * afresh at each opening. The starters come from a catalogue, whose first entry is chosen at the
 * start.
 */
import clsx from 'clsx';
import { type KeyboardEvent, useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { DEV_EXTENSION_TEMPLATES, type DevExtensionTemplateId } from '../starters/catalogue.ts';
import { devExtensionId } from '../workspace/devState.ts';

/**
 * Hyphens may stand anywhere in a typed name, so `-a--b-` passes although `slugify` would never
 * produce it.
 */
const FOLDER_SLUG_RE = /^[a-z0-9-]+$/;

/**
 * Each run of other characters becomes one hyphen, so removing a single hyphen at either end is
 * enough: 'My Game! 2' gives 'my-game-2' and 'Hello!' gives 'hello-', then 'hello'. A name without
 * Latin letters or digits, such as '扩展', ends up empty, and the author has to type a folder name.
 */
const slugify = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

export interface CreateDevExtensionDialogProps {
  /**
   * Neither confirming nor cancelling closes the dialog from within. The caller does so by
   * clearing this.
   */
  open: boolean;
  /** The ids of the project's extensions. */
  takenIds: readonly string[];
  /**
   * Gets a slug that matches `FOLDER_SLUG_RE` and whose id is not among `takenIds`, and a trimmed
   * display name that is not empty.
   */
  onConfirm: (folderSlug: string, displayName: string, templateId: DevExtensionTemplateId) => void;
  onCancel: () => void;
}

/** Asks for a new extension's name, folder and starter. `onConfirm` creates it. */
export const CreateDevExtensionDialog = (props: CreateDevExtensionDialogProps) => props.open && <Form {...props} />;

function Form({ takenIds, onConfirm, onCancel }: CreateDevExtensionDialogProps) {
  const { t } = useLanguage();
  const [name, setName] = useState('');
  // Undefined means that the author has not touched the field. An emptied field holds '' instead,
  // which `??` keeps, so clearing it does not bring the derived name back.
  const [typedSlug, setTypedSlug] = useState<string>();
  // Needs a catalogue with at least one starter; with an empty one, reading `id` would throw.
  const [templateId, setTemplateId] = useState(DEV_EXTENSION_TEMPLATES[0]!.id);
  const shownSlug = typedSlug ?? slugify(name);
  // The field shows the text as typed, while checks and result use the trimmed form: ' my-game '
  // is accepted as 'my-game'.
  const slug = shownSlug.trim();
  // An empty slug is missing rather than wrong. It still blocks confirming, but gets a hint of its
  // own, and only once a name has been entered.
  const isSlugWrong = slug !== '' && !FOLDER_SLUG_RE.test(slug);
  const id = devExtensionId(slug);
  // Compares whole ids, not folder names, because that is what `takenIds` holds.
  const isTaken = takenIds.includes(id);
  const canConfirm = name.trim() !== '' && slug !== '' && !isSlugWrong && !isTaken;
  const confirm = () => onConfirm(slug, name.trim(), templateId);
  const confirmOnEnter = (event: KeyboardEvent) => {
    // Enter also ends the composition of an input method, as when typing Chinese, and must not
    // submit the form then. `canConfirm` has to be tested here because the disabled state of the
    // button does not stop a key press in a text field.
    if (event.key !== 'Enter' || isComposing(event) || !canConfirm) return;
    // Ends the key press here, or it would click the button that gets the focus back, and reopen the dialog.
    event.preventDefault();
    confirm();
  };

  return (
    <DialogWindow
      title={t('left_sidebar.extensions.create_dialog_title', '创建扩展')}
      width={460}
      height="fit-content"
      onClose={onCancel}
      footer={
        <>
          <StudioButton onClick={onCancel}>{t('common.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" disabled={!canConfirm} onClick={confirm}>
            {t('common.create', '创建')}
          </StudioButton>
        </>
      }
    >
      <div className="grid gap-3">
        <p className="text-muted">
          {t(
            'left_sidebar.extensions.create_dialog_desc',
            '将在当前工程的 extensions-dev/ 目录下创建一个开发中的扩展。',
          )}
        </p>
        <label className="grid gap-1">
          {t('left_sidebar.extensions.create_dialog_name_label', '扩展名称')}
          <input
            className="studio-input"
            autoFocus
            value={name}
            placeholder={t('left_sidebar.extensions.create_dialog_placeholder', '扩展名称')}
            onChange={(event) => setName(event.target.value)}
            onKeyDown={confirmOnEnter}
          />
        </label>
        <label className="grid gap-1">
          {t('left_sidebar.extensions.create_dialog_slug_label', '文件名')}
          <input
            className="studio-input"
            spellCheck={false}
            aria-invalid={isSlugWrong || isTaken}
            value={shownSlug}
            placeholder={t('left_sidebar.extensions.create_dialog_slug_placeholder', '小写字母 / 数字 / 短横线')}
            onChange={(event) => setTypedSlug(event.target.value)}
            onKeyDown={confirmOnEnter}
          />
          {name.trim() !== '' && slug === '' && (
            <span className="text-xs text-warn" role="status">
              {t('left_sidebar.extensions.create_dialog_slug_needed', '还需要一个文件名，例如 my-game')}
            </span>
          )}
          {isTaken && (
            <span className="text-xs text-err" role="alert">
              {t('left_sidebar.extensions.exists', '扩展 {id} 已存在，请换一个文件名', { id })}
            </span>
          )}
          {isSlugWrong && (
            <span className="text-xs text-err" role="alert">
              {t('left_sidebar.extensions.create_dialog_slug_error', '文件名只能包含小写字母、数字和短横线')}
            </span>
          )}
        </label>
        <TemplateChoice chosen={templateId} onChoose={setTemplateId} />
      </div>
    </DialogWindow>
  );
}

/**
 * Translation keys use underscores where ids have hyphens: 'my-starter' with 'label' gives
 * `extensions.template.my_starter_label`.
 */
const templateKey = (id: DevExtensionTemplateId, text: 'label' | 'desc') =>
  `extensions.template.${id.replaceAll('-', '_')}_${text}`;

interface TemplateChoiceProps {
  chosen: DevExtensionTemplateId;
  onChoose: (id: DevExtensionTemplateId) => void;
}

/**
 * Holds no choice of its own: the form owns it, and a click only reports the id. The shared `name`
 * makes the radio buttons one group for the browser, so the arrow keys move between them.
 */
function TemplateChoice({ chosen, onChoose }: TemplateChoiceProps) {
  const { t } = useLanguage();
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1">{t('left_sidebar.extensions.create_dialog_template_label', '起始模板')}</legend>
      <div className="grid max-h-[min(340px,40vh)] gap-0.5 overflow-y-auto rounded-sm border border-line bg-field p-1">
        {DEV_EXTENSION_TEMPLATES.map(({ id, labelFallback, descriptionFallback }) => (
          <label
            key={id}
            className={clsx(
              'grid cursor-pointer grid-cols-[auto_1fr] items-center gap-x-2 gap-y-0.5 rounded-sm px-2 py-1.5',
              id === chosen ? 'bg-accent-soft' : 'hover:bg-hover',
            )}
          >
            <input
              type="radio"
              name="extension-template"
              className="accent-accent"
              checked={id === chosen}
              onChange={() => onChoose(id)}
            />
            {t(templateKey(id, 'label'), labelFallback)}
            <span className="col-start-2 text-xs text-muted">{t(templateKey(id, 'desc'), descriptionFallback)}</span>
          </label>
        ))}
      </div>
    </fieldset>
  );
}
