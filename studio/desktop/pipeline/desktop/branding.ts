// Gives the host's Windows program the work's icon, name and version.
import { readFile, writeFile } from 'node:fs/promises';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';

/** All sizes get the same picture, which Windows scales. */
const ICON_SIZES = [16, 32, 48, 64, 128, 256];

export interface BrandingInput {
  productName: string;
  fileDescription: string;
  versionName: string;
  originalFilename: string;
}

/** Writes icon, names and version into a program, and returns what was written. Sign it afterwards, not before. */
export async function applyWindowsBranding(
  path: string,
  input: BrandingInput,
  png?: Buffer,
): Promise<{ iconCount: number; versionInfo: boolean }> {
  const program = NtExecutable.from(await readFile(path), { ignoreCert: true });
  const table = NtExecutableResource.from(program);
  if (png) replaceIcons(table, png);
  const versionInfo = writeVersionInfo(table, input);
  if (png || versionInfo) {
    table.outputResource(program);
    await writeFile(path, Buffer.from(program.generate()));
  }
  return { iconCount: png ? ICON_SIZES.length : 0, versionInfo };
}

const iconLayers = (png: Buffer) => ICON_SIZES.map((size) => Data.RawIconItem.from(png, size, size, 32));

export function buildIco(png: Buffer): Buffer {
  const file = new Data.IconFile();
  file.icons = iconLayers(png).map((data) => ({ data }));
  return Buffer.from(file.generate());
}

function replaceIcons({ entries }: NtExecutableResource, png: Buffer): void {
  const icons = iconLayers(png);
  const groups = Resource.IconGroupEntry.fromEntries(entries);
  for (const { id, lang } of groups.length > 0 ? groups : [{ id: 1, lang: 1033 }]) {
    Resource.IconGroupEntry.replaceIconsForResource(entries, id, lang, icons);
  }
}

function writeVersionInfo({ entries }: NtExecutableResource, input: BrandingInput): boolean {
  const [version] = Resource.VersionInfo.fromEntries(entries);
  const languages = version?.getAllLanguagesForStringValues() ?? [];
  if (!version || languages.length === 0) return false;
  for (const language of languages) {
    version.setStringValues(language, {
      ProductName: input.productName,
      FileDescription: input.fileDescription,
      CompanyName: 'Vantoro.AI',
      OriginalFilename: input.originalFilename,
    });
    if (!/^\d+(?:\.\d+){2,3}$/.test(input.versionName)) continue;
    const [major = 0, minor = 0, patch = 0, build = 0] = input.versionName.split('.').map(Number);
    version.setFileVersion(major, minor, patch, build, language.lang);
    version.setProductVersion(major, minor, patch, build, language.lang);
  }
  version.outputToResourceEntries(entries);
  return true;
}
