/*
 * Draws the form in which the author sets up a batch: a count of the picked files by kind, the
 * preset with its description or its custom fields, and the place for the results. It keeps no
 * state of its own. The values come in through `choice`, and an edit goes out through `onChange`
 * as a patch that holds just the changed keys, which the owner has to merge. Whether a custom
 * recipe can be used is decided by `recipeProblem`, whose message appears below the fields.
 */
import clsx from 'clsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { ErrorLine } from '#studio/components/inspector/PropertyRow.tsx';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import { type BuildPresetId, recipeProblem } from '#studio/state/export/recipes.ts';
import { type BatchChoice, batchKindOf } from './batchItems.ts';

/**
 * The order here is the order of the tabs. A preset without `metrics` takes that line from the
 * translations, for example from `transcode.linear_drama.metrics`. `custom` needs neither, because
 * its fields take the place of the description.
 */
const PRESETS: { value: BuildPresetId; metrics?: string }[] = [
  { value: 'linear_drama' },
  { value: 'standard_web' },
  { value: 'mobile_light', metrics: '720p · CQ 28 · WebP 80% · AAC 128k' },
  { value: 'cinema_hq', metrics: '2K · CQ 19 · WebP 80% · AAC 128k' },
  { value: 'custom' },
];

const RESOLUTIONS = [
  { value: '1080p', label: '1080p (1920x1080)' },
  { value: '720p', label: '720p (1280x720)' },
  { value: '2k', label: '2K (2560x1440)' },
];

/**
 * The rates are in kbit/s: 1500 becomes the value `1500k` with the label `1.5`, and 8000 becomes
 * `8000k` with `8.0`. The text field beside the buttons holds a rate in the same form, so typing
 * `2500k` gives the control the value of its second button.
 */
const BITRATE_PRESETS = [1500, 2500, 3500, 5000, 8000].map((rate) => {
  const label = (rate / 1000).toFixed(1);
  return { value: `${rate}k`, label, description: `${label} Mbps` };
});

/**
 * Other files need no entry, because `batchKindOf` turns `other` into `image`, so they are counted
 * among the pictures. The names are also parts of translation keys, such as `video_count`.
 */
const KINDS = ['video', 'image', 'audio'];

/** Makes the text between asterisks bold. */
const emphasise = (text: string) =>
  text.split('*').map((part, index) => (index % 2 ? <b key={index}>{part}</b> : part));

interface ChoiceProps {
  choice: BatchChoice;
  /**
   * Takes the changed keys alone. A nested object such as `custom` has to come whole, because the
   * owner merges a patch just one level deep.
   */
  onChange: (patch: Partial<BatchChoice>) => void;
}

/** The settings of a batch: how the picked files are converted, and where the results go. */
export function BatchChoices({ paths, choice, onChange }: ChoiceProps & { paths: readonly string[] }) {
  const { t } = useLanguage();
  const text = (key: string, values?: TextValues) => t(`transcode.dialog.${key}`, '', values);
  // If the preset isn't in the list, this is undefined and the box below the tabs is left out.
  const tab = PRESETS.find(({ value }) => value === choice.preset);
  // The two radio buttons share a name, so the browser treats them as one group. `checked` follows
  // `choice`, so a click shows only once the owner has passed the new mode back.
  const outputMode = (mode: BatchChoice['outputMode']) => (
    <input
      type="radio"
      name="output-mode"
      checked={choice.outputMode === mode}
      onChange={() => onChange({ outputMode: mode })}
    />
  );
  return (
    <>
      <p className="media-dialog-box flex gap-3">
        <span className="text-muted">{text('picked')}</span>
        {KINDS.map((kind) => (
          <span key={kind}>
            {text(`${kind}_count`, { count: paths.filter((path) => batchKindOf(path) === kind).length })}
          </span>
        ))}
      </p>
      <fieldset>
        <legend>{text('preset')}</legend>
        <SegmentedControl
          options={PRESETS.map(({ value }) => ({ value, label: t(`transcode.${value}.label`) }))}
          value={choice.preset}
          onChange={(preset) => onChange({ preset })}
        />
        {tab && (
          <div className="media-dialog-box flex min-h-21 flex-col justify-center gap-1.5">
            {tab.value === 'custom' ? (
              <CustomFields choice={choice} onChange={onChange} />
            ) : (
              <>
                <p className="flex items-center gap-2 text-xs text-muted">
                  <span className="studio-badge is-accent">{t(`transcode.${tab.value}.badge`)}</span>
                  {tab.metrics ?? t(`transcode.${tab.value}.metrics`)}
                </p>
                <p>{emphasise(t(`transcode.${tab.value}.text`))}</p>
              </>
            )}
          </div>
        )}
      </fieldset>
      <fieldset>
        <legend>{text('output')}</legend>
        <label>
          {outputMode('sibling_copy')}
          {text('sibling')}
        </label>
        <label>
          {outputMode('target_dir')}
          {text('folder')}
        </label>
        {choice.outputMode === 'target_dir' && (
          <input
            className="studio-input"
            aria-label={text('folder_name')}
            placeholder={text('folder_example')}
            spellCheck={false}
            value={choice.targetDir}
            onChange={(event) => onChange({ targetDir: event.target.value })}
          />
        )}
      </fieldset>
    </>
  );
}

/**
 * Edits the values of the `custom` preset. The buttons and the text field write to the same
 * `custom.bitrate`: a click on a button also fills the field, and a typed rate that has no button
 * is kept as it is. Each edit spreads the present `custom` first, or the other values in it would
 * be lost.
 */
function CustomFields({ choice, onChange }: ChoiceProps) {
  const { t } = useLanguage();
  const { custom } = choice;
  // Worked out while drawing, so the message follows the typing. The dialog disables its start
  // button by the same check, which is why an unfinished rate may be stored here but can't be
  // used.
  const problem = recipeProblem(choice);
  const text = (key: string) => t(`transcode.dialog.${key}`);
  // Made inside the component because its label is translated, unlike those in `RESOLUTIONS`.
  const original = { value: 'original', label: t('packaging.transcode.original_resolution', '原始分辨率（不缩放）') };
  return (
    <div className="grid grid-cols-[auto_1fr_112px] items-center gap-2">
      <span className="text-muted">{text('resolution')}</span>
      <RowSelect
        className="col-span-2"
        ariaLabel={text('resolution')}
        options={[...RESOLUTIONS, original]}
        value={custom.resolution}
        placeholder={custom.resolution.toUpperCase()}
        onChange={(resolution) => onChange({ custom: { ...custom, resolution } })}
      />
      <span className="text-muted">{text('bitrate')}</span>
      <SegmentedControl
        options={BITRATE_PRESETS}
        value={custom.bitrate}
        onChange={(bitrate) => onChange({ custom: { ...custom, bitrate } })}
      />
      <input
        className={clsx('studio-input', problem && 'border-err')}
        aria-label={text('bitrate')}
        placeholder={text('bitrate_example')}
        value={custom.bitrate}
        onChange={(event) => onChange({ custom: { ...custom, bitrate: event.target.value } })}
      />
      {problem && (
        <div className="col-span-3">
          <ErrorLine text={problem} />
        </div>
      )}
    </div>
  );
}
