// What the Windows installer does: everything goes to the user's own profile, so it asks for no rights.
import { join } from 'node:path';

export interface InstallerFacts {
  appDir: string;
  exeFileName: string;
  productName: string;
  versionName: string;
  outFile: string;
  iconPath?: string | undefined;
}

const safeNsisName = (name: string): string => name.replace(/[\r\n"$]/g, '').trim() || 'Vantoro Game';

/** The compiler reads "${…}", "$%…%" and "$\…" in every text, before anything else; this keeps it from seeing them. */
const unexpanded = (text: string): string => text.replace(/[\r\n]/g, ' ').replace(/\$(?=[{%\\(])/g, '${U+24}');
/** A path of this machine. */
const sourcePath = (path: string): string => `"${unexpanded(path).replaceAll('"', '$\\"')}"`;
/** Within a text that the installer evaluates when it runs. */
const literal = (text: string): string => unexpanded(text.replaceAll('$', '$$$$')).replaceAll('"', '$\\"');

export function installerScript(facts: InstallerFacts): string {
  const product = safeNsisName(facts.productName);
  const program = `"$INSTDIR\\${literal(facts.exeFileName)}"`;
  const ownKey = `"Software\\${product}"`;
  const uninstallKey = `"Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\${product}"`;
  const icon = facts.iconPath
    ? `!define MUI_ICON ${sourcePath(facts.iconPath)}\n!define MUI_UNICON ${sourcePath(facts.iconPath)}`
    : '';
  return `\ufeff
Unicode true
SetCompressor /SOLID lzma
!include "MUI2.nsh"
!include "FileFunc.nsh"

; The pages take a single "&" for the mark of a shortcut key.
Name "${product}" "${product.replaceAll('&', '&&')}"
OutFile ${sourcePath(facts.outFile)}
InstallDir "$LOCALAPPDATA\\Programs\\${product}"
InstallDirRegKey HKCU ${ownKey} "InstallDir"
RequestExecutionLevel user
${icon}

!define MUI_ABORTWARNING
!insertmacro MUI_PAGE_WELCOME
!insertmacro MUI_PAGE_DIRECTORY
!insertmacro MUI_PAGE_INSTFILES
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "SimpChinese"
!insertmacro MUI_LANGUAGE "English"

Section "Install"
  ; Uninstalling removes the whole folder, so it must be one that holds nothing but this work.
  \${DirState} "$INSTDIR" $0
  \${If} $0 == 1
    \${IfNot} \${FileExists} "$INSTDIR\\uninstall.exe"
    \${OrIfNot} \${FileExists} ${program}
      StrCpy $INSTDIR "$INSTDIR\\${product}"
    \${EndIf}
  \${EndIf}
  ; The films of the version before have other names, and would stay. While that one runs, its program can't be deleted.
  \${If} \${FileExists} ${program}
    Delete ${program}
    \${IfNot} \${FileExists} ${program}
      RMDir /r "$INSTDIR\\resources"
    \${EndIf}
  \${EndIf}
  SetOutPath "$INSTDIR"
  File /r ${sourcePath(join(facts.appDir, '*.*'))}
  WriteRegStr HKCU ${ownKey} "InstallDir" "$INSTDIR"
  WriteRegStr HKCU ${uninstallKey} "DisplayName" "${product}"
  WriteRegStr HKCU ${uninstallKey} "DisplayVersion" "${literal(facts.versionName)}"
  WriteRegStr HKCU ${uninstallKey} "Publisher" "Vantoro.AI"
  WriteRegStr HKCU ${uninstallKey} "DisplayIcon" ${program}
  WriteRegStr HKCU ${uninstallKey} "UninstallString" '"$INSTDIR\\uninstall.exe"'
  CreateShortcut "$DESKTOP\\${product}.lnk" ${program}
  CreateDirectory "$SMPROGRAMS\\${product}"
  CreateShortcut "$SMPROGRAMS\\${product}\\${product}.lnk" ${program}
  WriteUninstaller "$INSTDIR\\uninstall.exe"
SectionEnd

Section "Uninstall"
  Delete "$DESKTOP\\${product}.lnk"
  Delete "$SMPROGRAMS\\${product}\\${product}.lnk"
  RMDir "$SMPROGRAMS\\${product}"
  DeleteRegKey HKCU ${uninstallKey}
  DeleteRegKey HKCU ${ownKey}
  RMDir /r "$INSTDIR"
SectionEnd
`;
}
