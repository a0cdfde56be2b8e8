/** The texts that a stage's entities show: their own, a variable's, or one that the host supplies. */
import {
  type EndingCopy,
  type EndingCopyVariant,
  readStageVariable,
  type StageDataBinding,
  type StageSystemTextKey,
  type StageVariableStore,
  type VariableValue,
} from '#schema';

export type StageSystemTexts = Partial<Record<StageSystemTextKey, string>>;

export function endingSystemTextValues(
  { headline, subtext, buttons }: EndingCopy,
  variant: EndingCopyVariant,
): StageSystemTexts {
  const [first = '', second = ''] = buttons;
  const isFailure = variant === 'failure';
  return {
    'ending.headline': headline,
    'ending.subtext': subtext,
    'ending.retry': isFailure ? first : '',
    'ending.starmap': isFailure ? second : first,
  };
}

/** The texts of the loading screen change while it shows, so the host keeps them in variables. */
const LOADING_TEXT_VARIABLES: StageSystemTexts = {
  'loading.message': '__boot_message',
  'loading.button': '__boot_button_text',
};

function resolveStageSystemText(
  key: StageSystemTextKey | '' | undefined,
  systemTexts: StageSystemTexts,
  variables: StageVariableStore,
): string {
  if (!key) return '';
  const variableName = LOADING_TEXT_VARIABLES[key];
  if (!variableName) return systemTexts[key] ?? '';
  return textOf(readStageVariable(variableName, { variables, scope: 'global' })) ?? '';
}

export function formatStageDataBinding(
  binding: Partial<StageDataBinding> | null | undefined,
  variables: StageVariableStore,
  fallback = '',
  systemTexts: StageSystemTexts = {},
): string {
  const { sourceType = 'none', variableName, prefixText = '', suffixText = '' } = binding ?? {};
  if (sourceType === 'system_text') {
    return prefixText + resolveStageSystemText(binding?.systemTextKey, systemTexts, variables) + suffixText;
  }
  if (sourceType === 'none' || !variableName) return fallback;
  const scope = sourceType === 'local_var' ? 'local' : 'global';
  const value = readStageVariable(variableName, { variables, scope, allowReadOnlyAliases: true });
  // A binding that leads nowhere shows its variable's name, so that the author sees it.
  return prefixText + (textOf(value) ?? variableName) + suffixText;
}

const textOf = (value: unknown) => (value as VariableValue | null | undefined)?.toString();
