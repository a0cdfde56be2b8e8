/*
 * Lets an author submit an extension for review and follow earlier submissions. The form appears
 * only when there is at least one source to submit. Picking a source refills the fields taken from
 * its manifest, and slot detection then supplies the tags; submitting stays disabled until that is
 * done. A submission is checked, published, and followed by a fresh read of the history and then
 * of the extension lists.
 */
import { Info, PackagePlus } from 'lucide-react';
import { type ChangeEvent, useCallback, useEffect, useState } from 'react';
import { EmptyPanel } from '#studio/components/EmptyPanel.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useMarketplaceCategories } from '../marketplace/useMarketplace.ts';
import { SlotTagChips } from '../SlotTags.tsx';
import type { ExtensionLists } from '../useExtensionLists.ts';
import { detectSlotTags, listPublishSources, publish, type PublishForm, type PublishSource } from './publish.ts';
import { extensionSubmissionApi, type Submission } from './submissionApi.ts';
import { SubmissionHistory } from './SubmissionHistory.tsx';

export function ExtensionsPublishTab({ lists, backendReading }: { lists: ExtensionLists; backendReading: string }) {
  const { t } = useLanguage();
  const sources = listPublishSources(lists, t);
  if (sources.length > 0)
    return <Publishing sources={sources} backendReading={backendReading} onPublished={lists.refresh} />;
  return (
    <EmptyPanel icon={<PackagePlus />} title={t('extensions.publish.none', '暂无可投稿的扩展')}>
      {t('extensions.publish.none_hint', '先创建工程内扩展，或安装一个社区扩展，再回来提交审核。')}
    </EmptyPanel>
  );
}

/**
 * The tags start empty, so those of the previous source don't linger while detection runs.
 * Changelog and category are absent here and therefore survive a change of source.
 */
const fieldsOf = ({ manifest: { version, description } }: PublishSource) => ({
  version,
  summary: description,
  description,
  slotTags: [],
});

/**
 * The fields of the form. They are filled in when the author picks a source, not when the lists are read again, which
 * can happen while the author types.
 */
function usePublishForm(first: PublishSource) {
  // The first source counts on the first render only; later lists don't replace the chosen object,
  // so they neither refill the form nor restart detection.
  const [chosen, setChosen] = useState(first);
  // Holds the source whose detection has finished, not a flag. A newly picked source differs from
  // it at once, so the form counts as detecting in that same render without a reset.
  const [detected, setDetected] = useState<PublishSource>();
  const [form, setForm] = useState<PublishForm>({ ...fieldsOf(first), changelog: '', category: '' });
  // Merges into the latest form because detection ends later, when the author may have typed more.
  // The stable identity matters too: the effect below depends on it and would otherwise detect
  // again on each render.
  const change = useCallback((patch: Partial<PublishForm>) => setForm((latest) => ({ ...latest, ...patch })), []);
  useEffect(() => {
    // Cleared when another source is picked or the form goes away, so a slow result can't put its
    // tags on the wrong source.
    let isChosen = true;
    void detectSlotTags(chosen).then((slotTags) => {
      if (isChosen) change({ slotTags });
      return isChosen && setDetected(chosen);
    });
    return () => void (isChosen = false);
  }, [chosen, change]);
  const choose = (source: PublishSource) => {
    // Picking the current source again would otherwise overwrite what the author has edited.
    if (source.key === chosen.key) return;
    setChosen(source);
    change(fieldsOf(source));
  };
  return { sourceKey: chosen.key, isDetecting: detected !== chosen, form, change, choose };
}

interface PublishingProps {
  sources: PublishSource[];
  backendReading: string;
  onPublished: () => Promise<void>;
}

function Publishing({ sources, backendReading, onPublished }: PublishingProps) {
  const { t } = useLanguage();
  // The parent renders this component only for a non-empty list, so the first element exists.
  const { sourceKey, isDetecting, form, change, choose } = usePublishForm(sources[0]!);
  // Looked up by key, since a refreshed list may hold new objects. Undefined once the source has
  // left the lists; submitting then asks for a choice.
  const source = sources.find(({ key }) => key === sourceKey);
  const categories = useMarketplaceCategories(backendReading);
  const [submissions, setSubmissions] = useState<Submission[]>([]);
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [error, setError] = useState('');

  // Handles its own failure and so never rejects, which lets submit await it even inside its
  // catch. A failed read keeps the submissions already shown.
  const readHistory = useCallback(
    () =>
      extensionSubmissionApi.mine().then(
        ({ items }) => {
          setSubmissions(items);
          setError('');
        },
        (failure: unknown) => setError(errorText(failure)),
      ),
    [],
  );
  // Runs on mount and again when backendReading changes, as the callback itself stays the same.
  useEffect(() => void readHistory(), [readHistory, backendReading]);

  async function submit() {
    // Both checks return before the form is marked as submitting, so the button isn't left
    // disabled.
    if (!source) return void notify('error', t('extensions.publish.choose_first', '请选择要投稿的扩展'));
    if (form.slotTags.length === 0)
      return void notify('error', t('extensions.publish.slot_first', '请至少选择该扩展提供的一个插槽能力'));
    setIsSubmitting(true);
    setError('');
    try {
      await publish(source, form);
      notify('success', t('extensions.publish.submitted', '已提交审核，可在后台审核通过后出现在扩展商城'));
      // The changelog belongs to the submission just made; the other fields stay as they are.
      change({ changelog: '' });
      await readHistory();
      await onPublished();
    } catch (failure) {
      notify('error', errorText(failure));
      // A failed submission may have left a draft in the list, for the author to withdraw.
      await readHistory();
      // Set after the history is read, because a successful read clears the error and would wipe
      // this message.
      setError(errorText(failure));
    }
    // Reached after success and failure, since the catch above doesn't throw on.
    setIsSubmitting(false);
  }

  // The catch comes before the then, so the history is read again even if withdrawing failed.
  const withdraw = (id: string) =>
    void extensionSubmissionApi
      .withdraw(id)
      .catch((failure: Error) => notify('error', failure))
      .then(readHistory);

  // Builds the shared props of the four text fields. The name serves as the key of the patch, so
  // typing in the version field sends { version: '1.2.0' } and leaves the rest alone.
  const field = (name: 'version' | 'summary' | 'description' | 'changelog') => ({
    className: 'studio-input',
    value: form[name],
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => change({ [name]: event.target.value }),
  });

  // If the categories can't be read, the category choice offers just the uncategorised entry, and
  // submitting remains possible.
  return (
    <>
      <p className="extension-banner">
        <Info />
        {t('extensions.publish.banner', '投稿后由官方后台审核；通过后自动上架扩展商城，客户端可一键安装。')}
      </p>
      <div className="extension-field">
        {t('extensions.publish.extension', '选择扩展')}
        <RowSelect
          ariaLabel={t('extensions.publish.extension', '选择扩展')}
          placeholder={t('extensions.publish.extension', '选择扩展')}
          menuMinWidth={240}
          value={source}
          options={sources.map((value) => ({ value, label: value.label }))}
          onChange={(picked) => picked && choose(picked)}
        />
      </div>
      <label className="extension-field">
        {t('extensions.publish.version', '版本号')}
        <input {...field('version')} placeholder="1.0.0" />
      </label>
      <div className="extension-field">
        {t('extensions.publish.slots', '插槽能力（多选）')}
        <SlotTagChips chosen={form.slotTags} onChange={(slotTags) => change({ slotTags })} />
        <small>
          {isDetecting
            ? t('extensions.publish.detecting', '正在从扩展视图自动识别…')
            : t('extensions.publish.detected', '自动识别自扩展声明的 views，可手动校正。')}
        </small>
      </div>
      <div className="extension-field">
        {t('extensions.publish.category', '题材分类（后台自定义）')}
        <RowSelect
          ariaLabel={t('extensions.market.category', '题材分类')}
          menuMinWidth={180}
          value={form.category}
          options={[
            { value: '', label: t('extensions.publish.uncategorised', '未分类') },
            ...categories.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(category) => change({ category })}
        />
      </div>
      <label className="extension-field">
        {t('extensions.publish.summary', '一句话简介')}
        <input {...field('summary')} maxLength={500} />
      </label>
      <label className="extension-field">
        {t('extensions.publish.description', '详细说明（Markdown）')}
        <textarea {...field('description')} rows={4} />
      </label>
      <label className="extension-field">
        {t('extensions.publish.changelog', '本次更新说明')}
        <textarea {...field('changelog')} rows={2} />
      </label>
      <StudioButton
        variant="primary"
        size="compact"
        disabled={isSubmitting || isDetecting}
        onClick={() => void submit()}
      >
        {isSubmitting
          ? t('extensions.publish.submitting', '打包并提交中…')
          : t('extensions.publish.submit', '打包并提交审核')}
      </StudioButton>
      {error && (
        <p role="alert" className="extension-error">
          {error}
        </p>
      )}
      <SubmissionHistory submissions={submissions} onWithdraw={withdraw} />
    </>
  );
}
