/** Translates the names and settings of official extensions, since their catalogue is Chinese. */
import type { OfficialExtensionDefinition } from '#core';
import type { ConfigField, ConfigSchema } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';

/**
 * Takes the last part of the id, so x.quick-quiz gives extensions.quick_quiz. Ids that end alike
 * share their texts.
 */
const groupOf = (extensionId: string) => `extensions.${extensionId.split('.').at(-1)?.replaceAll('-', '_')}`;

export const officialName = (t: TranslateFn, { id, name }: Pick<OfficialExtensionDefinition, 'id' | 'name'>): string =>
  t(`${groupOf(id)}.name`, name);

export const officialHelp = (t: TranslateFn, extensionId: string, help: string): string =>
  t(`${groupOf(extensionId)}.help`, help);

export function officialSchema(t: TranslateFn, extensionId: string, schema: ConfigSchema): ConfigSchema {
  // The texts of a field hang on its key: title has its label under title in the extension's group
  // and its description under title_help. An empty description gets no lookup.
  const inLanguage = (key: string, field: ConfigField): ConfigField => {
    const group = `${groupOf(extensionId)}.${key}`;
    const texts = {
      label: t(group, field.label),
      ...(field.description && { description: t(`${group}_help`, field.description) }),
    };
    // Only the labels of options are translated. Their values stay, since settings store them and
    // the keys are built from them.
    if (field.type === 'select') {
      const options = field.options.map((option) => ({
        ...option,
        label: t(`${group}_${option.value}`, option.label),
      }));
      return { ...field, ...texts, options };
    }
    // The default is text too, so a setting that starts from it depends on the language.
    if (field.type === 'string') {
      return {
        ...field,
        ...texts,
        ...(field.placeholder && { placeholder: t(`${group}_example`, field.placeholder) }),
        ...(field.default && { default: t(`${group}_default`, field.default) }),
      };
    }
    return { ...field, ...texts };
  };
  return Object.fromEntries(Object.entries(schema).map(([key, field]) => [key, inLanguage(key, field)]));
}
