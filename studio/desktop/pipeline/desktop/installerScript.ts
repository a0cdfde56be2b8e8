// The script of the Windows installer. It installs for one user only, so it needs no administrator rights. It knows a
// game by the id of its work, since titles are not unique, and its uninstaller deletes only installed files.
import { createHash } from 'node:crypto';
import { join, posix } from 'node:path';

export interface InstallerFacts {
  appDir: string;
  /** Paths relative to `appDir`. */
  files: string[];
  workId: string;
  exeFileName: string;
  productName: string;
  versionName: string;
  outFile: string;
  iconPath?: string | undefined;
}

const safeNsisName = (name: string): string => name.replace(/[\r\n"$]/g, '').trim() || 'Vantoro Game';

/** Escapes each "$" that makensis would expand in any text: "${…}", "$%…%", "$\…" and "$(…)". */
const unexpanded = (text: string): string => text.replace(/[\r\n]/g, ' ').replace(/\$(?=[{%\\(])/g, '${U+24}');
/** Quotes a path of this machine for makensis. */
const sourcePath = (path: string): string => `"${unexpanded(path).replaceAll('"', '$\\"')}"`;
/** Escapes a text for a string that the installer evaluates when it runs. */
const literal = (text: string): string => unexpanded(text.replaceAll('$', '$$$$')).replaceAll('"', '$\\"');

const UNINSTALL_KEYS = 'Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall';

/** The host stores saves in a folder named by this id. */
const gameId = (workId: string): string => createHash('sha256').update(workId).digest('hex').slice(0, 16);
const ownKey = (workId: string): string => `"Software\\Vantoro Games\\${gameId(workId)}"`;

export function installerScript(facts: InstallerFacts): string {
  const product = safeNsisName(facts.productName);
  const installed = (path: string) => `"$INSTDIR\\${literal(path.replaceAll('/', '\\'))}"`;
  const program = installed(facts.exeFileName);
  const id = gameId(facts.workId);
  const key = ownKey(facts.workId);
  const uninstaller = `uninstall-${id}.exe`;
  const uninstallKey = `"${UNINSTALL_KEYS}\\Vantoro Games ${id}"`;
  const icon = facts.iconPath
    ? `!define MUI_ICON ${sourcePath(facts.iconPath)}\n!define MUI_UNICON ${sourcePath(facts.iconPath)}`
    : '';
  return `\ufeff
Unicode true
SetCompressor /SOLID lzma
!include "MUI2.nsh"
!include "FileFunc.nsh"

; On the pages a single "&" marks a shortcut key, so it is doubled.
Name "${product}" "${product.replaceAll('&', '&&')}"
OutFile ${sourcePath(facts.outFile)}
InstallDir "$LOCALAPPDATA\\Programs\\${product} ${id}"
InstallDirRegKey HKCU ${key} "InstallDir"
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
LangString isRunning \${LANG_SIMPCHINESE} "「${product}」正在运行，请先关闭它。"
LangString isRunning \${LANG_ENGLISH} "${product} is running. Please close it first."

!macro askToClose
  MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(isRunning)" /SD IDCANCEL IDRETRY +2
  Abort
!macroend
; While a game runs, its program can't be deleted.
!macro deleteProgram path
  \${Do}
    Delete "\${path}"
    \${IfNot} \${FileExists} "\${path}"
      \${ExitDo}
    \${EndIf}
    !insertmacro askToClose
  \${Loop}
!macroend
${olderVersion(facts.workId)}
Function removeVersionIn ; the folder on the stack
  Pop $0
  \${If} \${FileExists} "$0\\${uninstaller}"
    \${Do}
      ExecWait '"$0\\${uninstaller}" /S _?=$0' $1
      \${If} $1 == 0
        \${ExitDo}
      \${EndIf}
      !insertmacro askToClose
    \${Loop}
    Delete "$0\\${uninstaller}"
    RMDir "$0"
  \${EndIf}
FunctionEnd

Section "Install"
  ; Install into an empty folder, or over this game. Else add a subfolder.
  \${Do}
    \${DirState} "$INSTDIR" $0
    \${If} $0 != 1
    \${OrIf} $INSTDIR == $olderFolder
    \${OrIf} \${FileExists} "$INSTDIR\\${uninstaller}"
      \${ExitDo}
    \${EndIf}
    StrCpy $INSTDIR "$INSTDIR\\${product} ${id}"
  \${Loop}

  ReadRegStr $0 HKCU ${key} "InstallDir"
  Push $0
  Call removeVersionIn
  Push $INSTDIR
  Call removeVersionIn
  \${If} $INSTDIR == $olderFolder
    Call removeOlderVersion
  \${EndIf}

  SetOutPath "$INSTDIR"
  File /r ${sourcePath(join(facts.appDir, '*.*'))}
  WriteUninstaller "$INSTDIR\\${uninstaller}"

  ; Choose a free name for the shortcuts: another game may have the same title. A game deleted by hand keeps that name.
  ReadRegStr $1 HKCU ${key} "Shortcut"
  \${If} $1 == ""
    StrCpy $0 1
    StrCpy $1 "${product}"
    \${Do}
      \${IfNot} \${FileExists} "$SMPROGRAMS\\$1\\*.*"
      \${AndIfNot} \${FileExists} "$DESKTOP\\$1.lnk"
        \${ExitDo}
      \${EndIf}
      IntOp $0 $0 + 1
      StrCpy $1 "${product} ($0)"
    \${Loop}
  \${EndIf}
  CreateDirectory "$SMPROGRAMS\\$1"
  CreateShortcut "$SMPROGRAMS\\$1\\$1.lnk" ${program}
  CreateShortcut "$DESKTOP\\$1.lnk" ${program}

  WriteRegStr HKCU ${key} "InstallDir" "$INSTDIR"
  WriteRegStr HKCU ${key} "Shortcut" "$1"
  WriteRegStr HKCU ${uninstallKey} "DisplayName" "$1"
  WriteRegStr HKCU ${uninstallKey} "DisplayVersion" "${literal(facts.versionName)}"
  WriteRegStr HKCU ${uninstallKey} "Publisher" "Vantoro.AI"
  WriteRegStr HKCU ${uninstallKey} "DisplayIcon" ${program}
  WriteRegStr HKCU ${uninstallKey} "UninstallString" '"$INSTDIR\\${uninstaller}"'
SectionEnd

Section "Uninstall"
  !insertmacro deleteProgram ${program}
  ReadRegStr $0 HKCU ${key} "Shortcut"
  \${If} $0 != ""
    Delete "$DESKTOP\\$0.lnk"
    Delete "$SMPROGRAMS\\$0\\$0.lnk"
    RMDir "$SMPROGRAMS\\$0"
  \${EndIf}
  DeleteRegKey HKCU ${uninstallKey}
  DeleteRegKey HKCU ${key}
  DeleteRegKey /ifempty HKCU "Software\\Vantoro Games"
${facts.files.map((path) => `  Delete ${installed(path)}`).join('\n')}
  Delete "$INSTDIR\\${uninstaller}"
${foldersOf(facts.files)
  .map((path) => `  RMDir ${installed(path)}`)
  .join('\n')}
  RMDir "$INSTDIR"
SectionEnd
`;
}

/** All folders of the files, each before its parent. */
function foldersOf(files: string[]): string[] {
  const folders = new Set(files.map((path) => posix.dirname(path)));
  for (const folder of folders) folders.add(posix.dirname(folder));
  folders.delete('.');
  return [...folders].toSorted((a, b) => b.length - a.length);
}

/**
 * Functions that find and remove a version of the game from an older installer, which named folder and keys after the
 * title. Its uninstaller isn't used, since that deletes the whole folder. If another folder is chosen, the older
 * version stays.
 */
function olderVersion(workId: string): string {
  const field = '      "bundleId": ';
  const line = field + JSON.stringify(workId);
  return `
Var olderTitle
Var olderFolder

Function .onInit
  ReadRegStr $0 HKCU ${ownKey(workId)} "InstallDir"
  \${If} $0 != ""
    Return
  \${EndIf}
  StrCpy $0 0
  \${Do}
    EnumRegKey $olderTitle HKCU "${UNINSTALL_KEYS}" $0
    \${If} $olderTitle == ""
      StrCpy $olderFolder ""
      Return
    \${EndIf}
    IntOp $0 $0 + 1
    ReadRegStr $1 HKCU "${UNINSTALL_KEYS}\\$olderTitle" "DisplayIcon"
    \${GetParent} $1 $olderFolder
    \${If} \${FileExists} "$olderFolder\\uninstall.exe"
    \${AndIf} \${FileExists} "$olderFolder\\resources\\game-dist\\bundle.json"
      FileOpen $1 "$olderFolder\\resources\\game-dist\\bundle.json" r
      \${Do}
        ClearErrors
        FileRead $1 $2
        \${If} \${Errors}
          \${ExitDo}
        \${EndIf}
        StrCpy $3 $2 ${field.length}
      \${LoopUntil} $3 == "${literal(field)}"
      FileClose $1
      StrCpy $2 $2 ${line.length}
      \${If} $2 S== "${literal(line)}"
        StrCpy $INSTDIR $olderFolder
        Return
      \${EndIf}
    \${EndIf}
  \${Loop}
FunctionEnd

Function removeOlderVersion
  ReadRegStr $0 HKCU "${UNINSTALL_KEYS}\\$olderTitle" "DisplayIcon"
  !insertmacro deleteProgram $0
  Delete "$olderFolder\\uninstall.exe"
  DeleteRegKey HKCU "${UNINSTALL_KEYS}\\$olderTitle"
  DeleteRegValue HKCU "Software\\$olderTitle" "InstallDir"
  DeleteRegKey /ifempty HKCU "Software\\$olderTitle"
  Delete "$DESKTOP\\$olderTitle.lnk"
  Delete "$SMPROGRAMS\\$olderTitle\\$olderTitle.lnk"
  RMDir "$SMPROGRAMS\\$olderTitle"
  ; Media and scripts have other names in each version, so delete the old ones. A media name has 64 characters.
  StrCpy $0 "$olderFolder\\resources\\game-dist\\assets"
  FindFirst $1 $2 "$0\\*.*"
  \${DoUntil} $2 == ""
    StrCpy $3 $2 1 64
    \${If} $3 == "."
      Delete "$0\\$2"
    \${EndIf}
    FindNext $1 $2
  \${Loop}
  FindClose $1
  Delete "$olderFolder\\resources\\player\\assets\\*-????????.js"
  Delete "$olderFolder\\resources\\player\\assets\\*-????????.css"
FunctionEnd`;
}
