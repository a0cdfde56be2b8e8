import { type ReactNode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { DialogHost, DialogProvider } from './components/dialog/dialogs.tsx';
import { installDesktopFetchProxy } from './auth/fetchProxy.ts';
import { I18nProvider, useLanguage } from './i18n/language.tsx';
import { ProjectRootProvider } from './state/files/projectRoot.tsx';
import { AuthProvider, installSessionReplacedWatcher, useUserStorage } from './auth/session/index.ts';
import { LoginModal } from './auth/sign-in/index.ts';
import { CreditsTopUpModal } from './auth/top-up/index.tsx';
import { closeAllDetachedWindows } from './components/detached-window/index.ts';
import { installCrashReporting } from './diagnostics/index.ts';
import { installGpuDegradedNotice } from './shell/gpuNotice.ts';
import {
  registerBuiltinCommands,
  registerBuiltinMenuCommands,
  registerBuiltinOutlineCommands,
  registerBuiltinResourcePoolCommands,
} from './shell/builtin-commands/index.ts';
import { registerBuiltinMenus } from './shell/builtinMenus.ts';
import { commandRegistry, dialogRegistry, menuRegistry } from './registries/index.ts';
import { registerBuiltinDialogs } from './shell/builtinDialogs.ts';
import { ShortcutProvider } from './state/shortcuts/ShortcutProvider.tsx';
import { initPerfProfile } from './state/performance/index.ts';

/** Starts the page. Later steps rely on earlier ones: what is registered is there before any view looks for it. */
export function startStudio(): void {
  registerBuiltinCommands(commandRegistry);
  registerBuiltinMenuCommands(commandRegistry);
  registerBuiltinResourcePoolCommands(commandRegistry);
  registerBuiltinOutlineCommands(commandRegistry);
  registerBuiltinDialogs(dialogRegistry);
  registerBuiltinMenus(menuRegistry);
  installCrashReporting();
  installGpuDegradedNotice();
  void initPerfProfile();
  installDesktopFetchProxy();
  // Over the proxy, so that it sees what the backend answers.
  installSessionReplacedWatcher();
  window.addEventListener('pagehide', closeAllDetachedWindows);

  const root = document.getElementById('root');
  if (!root) throw new Error('#root not found');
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

/** Each account, and nobody signed in, has a language of its own. */
function AccountLanguage({ children }: { children: ReactNode }) {
  return (
    <I18nProvider storageKey={useUserStorage().scopedKey('vts-creator-lang')}>
      <DesktopLanguage />
      {children}
    </I18nProvider>
  );
}

/** What the main process itself says, as in the file chooser, is in the author's language too. */
function DesktopLanguage() {
  const { lang } = useLanguage();
  useEffect(() => globalThis.vantoroDesktop?.tellLanguage(lang), [lang]);
  return null;
}
