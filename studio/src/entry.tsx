/*
 * Brings up the studio page: fills the registries, installs the listeners that last as long as the
 * page, then renders the React tree. Two small components at the end tie the language to the
 * signed-in account and pass it on to the document title and the main process. The order in
 * startStudio matters, because later steps build on what earlier ones have put in place.
 */
import { type ReactNode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { installDesktopFetchProxy } from './auth/fetchProxy.ts';
import { AuthProvider } from './auth/session/AuthProvider.tsx';
import { installSessionReplacedWatcher } from './auth/session/sessionReplaced.ts';
import { useUserStorage } from './auth/session/userStorage.ts';
import { LoginModal } from './auth/sign-in/LoginModal.tsx';
import { CreditsTopUpModal } from './auth/top-up/CreditsTopUpModal.tsx';
import { closeAllDetachedWindows } from './components/detached-window/windows.ts';
import { DialogHost, DialogProvider } from './components/dialog/dialogs.tsx';
import { notify } from './components/notice.tsx';
import { installCrashReporting } from './diagnostics/crashReporting.ts';
import { I18nProvider, useLanguage } from './i18n/language.tsx';
import { errorText } from './platform/errorText.ts';
import { commandRegistry, dialogRegistry, menuRegistry } from './registries/registries.ts';
import { registerBuiltinCommands } from './shell/builtin-commands/canvas.ts';
import { registerBuiltinOutlineCommands } from './shell/builtin-commands/outline.ts';
import { registerBuiltinResourcePoolCommands } from './shell/builtin-commands/resourcePool.ts';
import { registerBuiltinMenuCommands } from './shell/builtin-commands/topBar.ts';
import { registerBuiltinDialogs } from './shell/builtinDialogs.ts';
import { registerBuiltinMenus } from './shell/builtinMenus.ts';
import { installGpuDegradedNotice } from './shell/gpuNotice.ts';
import { ProjectRootProvider } from './state/files/projectRoot.tsx';
import { askAboutWebHosts } from './state/files/webHosts.tsx';
import { initPerfProfile } from './state/performance/profile.ts';
import { ShortcutProvider } from './state/shortcuts/ShortcutProvider.tsx';

/** Starts the page. The views come last, since they look up commands, menus and dialogs. */
export function startStudio(): void {
  registerBuiltinCommands(commandRegistry);
  registerBuiltinMenuCommands(commandRegistry);
  registerBuiltinResourcePoolCommands(commandRegistry);
  registerBuiltinOutlineCommands(commandRegistry);
  registerBuiltinDialogs(dialogRegistry);
  registerBuiltinMenus(menuRegistry);
  // Comes before the other installers and the first render, so that uncaught errors from those can
  // be reported. The function that would stop the reports is dropped, as they go on for the life
  // of the page.
  installCrashReporting();
  installGpuDegradedNotice();
  // The report doubles as the notice's id, so the same failure always comes with the same id. In a
  // plain browser there is no bridge and nothing is subscribed.
  globalThis.vantoroDesktop?.onFailure((report) => notify('error', errorText(report), { id: report }));
  askAboutWebHosts();
  // Not awaited, so the first render doesn't wait for it.
  void initPerfProfile();
  installDesktopFetchProxy();
  // The watcher comes after the proxy, so that it sees what the backend answers.
  installSessionReplacedWatcher();
  // Detached windows are closed along with the page that opened them.
  window.addEventListener('pagehide', closeAllDetachedWindows);

  const root = document.getElementById('root');
  if (!root) throw new Error('#root not found');
  // A provider serves only what is inside it. The language sits within the account, on which its
  // storage key depends, and around the dialogs, the sign-in and the top-up views, so that they
  // can all use it.
  createRoot(root).render(
    <AuthProvider>
      <AccountLanguage>
        <DialogProvider>
          <ShortcutProvider>
            <ProjectRootProvider>
              <App />
              <DialogHost />
              <LoginModal />
              <CreditsTopUpModal />
            </ProjectRootProvider>
          </ShortcutProvider>
        </DialogProvider>
      </AccountLanguage>
    </AuthProvider>,
  );
}

/** Keeps the language for each account, and one more for when nobody is signed in. */
function AccountLanguage({ children }: { children: ReactNode }) {
  // The key follows the account, so signing in or out changes which stored language is used.
  // DesktopLanguage has to be inside the provider, since it reads the language from there.
  return (
    <I18nProvider storageKey={useUserStorage().scopedKey('vts-creator-lang')}>
      <DesktopLanguage />
      {children}
    </I18nProvider>
  );
}

/** Sets the author's language for the window's title and for the main process's own texts, as in the file chooser. */
function DesktopLanguage() {
  const { lang, t } = useLanguage();
  const title = t('topbar.window_title', 'Vantoro.AI Studio - 影游创作工具');
  // The void keeps the assigned title from being returned: React takes an effect's return value
  // for its cleanup function.
  useEffect(() => void (document.title = title), [title]);
  useEffect(() => globalThis.vantoroDesktop?.tellLanguage(lang), [lang]);
  return null;
}
