import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { DialogHost, DialogProvider } from './auth/dialogs.tsx';
import { installDesktopFetchProxy } from './auth/fetchProxy.ts';
import { I18nProvider } from './auth/language.tsx';
import { ProjectRootProvider } from './auth/projectRoot.tsx';
import { AuthProvider, installSessionReplacedWatcher } from './auth/session/index.ts';
import { LoginModal } from './auth/sign-in/index.ts';
import { closeAllDetachedWindows } from './components/detached-window/index.ts';
import { installCrashReporting, installGpuDegradedNotice } from './diagnostics/index.ts';
import {
  registerBuiltinCommands,
  registerBuiltinMenuCommands,
  registerBuiltinOutlineCommands,
  registerBuiltinResourcePoolCommands,
} from './extensibility/builtinCommands/index.ts';
import { registerBuiltinMenus } from './extensibility/builtinMenus.ts';
import { commandRegistry, dialogRegistry, menuRegistry } from './extensibility/registries/index.ts';
import { registerBuiltinDialogs } from './settings/builtin-dialogs.ts';
import { ShortcutProvider } from './settings/shortcuts/ShortcutProvider.tsx';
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
      <I18nProvider>
        <DialogProvider>
          <ShortcutProvider>
            <ProjectRootProvider>
              <App />
              <DialogHost />
              <LoginModal />
            </ProjectRootProvider>
          </ShortcutProvider>
        </DialogProvider>
      </I18nProvider>
    </AuthProvider>,
  );
}
