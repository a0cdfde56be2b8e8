/*
 * Draws one page of keys as cards, with buttons to copy, rename, replace or delete each key.
 * `KeyList` holds which editor is open under which key, and the cards read and change that through
 * `isOpen` and `setOpen`. Confirming an editor calls the matching function of the bindings, and
 * the editor closes only if that resolves to true. No key is altered here: the new state arrives
 * through the props once the bindings have reloaded.
 */
import { Copy, KeyRound, Pencil, RefreshCw, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { EmptyPanel, LoadingPanel } from '#studio/components/EmptyPanel.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { CanvasAssetKey } from '#studio/platform/desktopBridge.ts';
import type { KeyBindings } from './useKeyBindings.ts';

type Editor = 'rename' | 'change' | 'remove';

/** One page of the bound keys. Each kind of editor is open under one key at most. */
export function KeyList({ shown, bindings }: { shown: CanvasAssetKey[]; bindings: KeyBindings }) {
  const { t } = useLanguage();
  // Holds the id of the key under which each kind of editor is open. From { rename: 'a', remove:
  // 'b' }, opening the rename editor under 'b' gives { rename: 'b', remove: 'b' }, which closes it
  // under 'a' and leaves the removal alone.
  const [editors, setEditors] = useState<Partial<Record<Editor, string>>>({});
  // Null means that the keys are still loading. This has to be tested first, because `shown` is
  // empty then too and the panel below would claim that no key is bound.
  if (!bindings.keys) return <LoadingPanel />;
  if (shown.length === 0) {
    return (
      <EmptyPanel icon={<KeyRound />} title={t('settings.canvas_asset_keys.empty', '尚未绑定任何秘钥')}>
        {t('settings.canvas_asset_keys.empty_hint', '在画布端「账户中心 → 秘钥配置」创建秘钥后，粘贴到上方即可绑定。')}
      </EmptyPanel>
    );
  }
  return (
    <ul className="flex flex-col gap-2">
      {shown.map((entry) => (
        <KeyCard
          key={entry.id}
          {...{ entry, bindings }}
          isOpen={(editor) => editors[editor] === entry.id}
          setOpen={(editor, opens) => setEditors((open) => ({ ...open, [editor]: opens ? entry.id : undefined }))}
        />
      ))}
    </ul>
  );
}

interface KeyCardProps {
  entry: CanvasAssetKey;
  bindings: KeyBindings;
  /**
   * Both functions are already tied to this card's key, so the card names only the kind of editor.
   */
  isOpen: (editor: Editor) => boolean;
  setOpen: (editor: Editor, opens: boolean) => void;
}

function KeyCard({ entry: { id, name, keyPrefix, baseUrl, lastUsedAt }, bindings, isOpen, setOpen }: KeyCardProps) {
  const { t, lang } = useLanguage();
  const { busy } = bindings;
  // Built even for a key without a last use, where 0 merely keeps the date valid. The card tests
  // `lastUsedAt` again and leaves this text out in that case.
  const lastUse = `${t('settings.canvas_asset_keys.last_used', '最近使用')} ${new Date(lastUsedAt ?? 0).toLocaleString(lang)}`;
  // Closes the editor only after a successful change. A failed one resolves to false, so the
  // editor stays open with its text and the user can try again.
  const closeAfter = (editor: Editor, change: Promise<boolean>) =>
    void change.then((isMade) => isMade && setOpen(editor, false));
  // Makes a button that opens an editor and closes it on the next click. Closing unmounts the
  // editor, so text that was typed but not submitted is lost.
  const opener = (editor: Editor, label: string, icon: ReactNode) => (
    <IconButton label={label} aria-expanded={isOpen(editor)} onClick={() => setOpen(editor, !isOpen(editor))}>
      {icon}
    </IconButton>
  );
  return (
    <li className="flex flex-col gap-2 rounded-md border border-line bg-raised/40 px-3 py-2">
      <div className="flex items-center gap-0.5">
        <div className="mr-2 min-w-0 flex-1">
          <p className="truncate">
            <b className="font-medium">{name}</b>
            <span className="text-muted"> · {keyPrefix}…</span>
          </p>
          <p className="truncate text-xs text-faint">{lastUsedAt ? `${baseUrl} · ${lastUse}` : baseUrl}</p>
        </div>
        <IconButton label={t('settings.canvas_asset_keys.copy', '复制')} onClick={() => bindings.copy(id)}>
          <Copy />
        </IconButton>
        {opener('rename', t('settings.canvas_asset_keys.rename', '重命名'), <Pencil />)}
        {opener('change', t('settings.canvas_asset_keys.change', '变更'), <RefreshCw />)}
        {opener('remove', t('settings.canvas_asset_keys.delete', '删除'), <Trash2 className="text-err" />)}
      </div>
      {isOpen('rename') && (
        <TextEditor
          first={name}
          placeholder={t('settings.canvas_asset_keys.rename_placeholder', '秘钥显示名（本地目录不受影响）')}
          action={t('settings.canvas_asset_keys.rename_confirm', '确认改名')}
          busy={busy}
          onSubmit={(text) => closeAfter('rename', bindings.rename(id, text))}
        />
      )}
      {isOpen('change') && (
        <TextEditor
          type="password"
          placeholder={t('settings.canvas_asset_keys.change_placeholder', '粘贴新秘钥（旧秘钥立即失效）')}
          action={t('settings.canvas_asset_keys.change_confirm', '确认变更')}
          busy={busy}
          onSubmit={(text) => closeAfter('change', bindings.change(id, text))}
        />
      )}
      {isOpen('remove') && (
        <div className="flex items-center justify-between gap-2 text-err">
          {t('settings.canvas_asset_keys.delete_confirm', '删除后立即失效，且无法恢复。')}
          <StudioButton variant="danger" disabled={busy} onClick={() => closeAfter('remove', bindings.remove(id))}>
            {t('settings.canvas_asset_keys.delete_yes', '确认删除')}
          </StudioButton>
        </div>
      )}
    </li>
  );
}

interface TextEditorProps {
  first?: string;
  /**
   * Set to mask a replacement key; without it the input is a plain text field.
   */
  type?: 'password';
  placeholder: string;
  action: string;
  busy: boolean;
  onSubmit: (text: string) => void;
}

function TextEditor({ first = '', type, placeholder, action, busy, onSubmit }: TextEditorProps) {
  // `first` is read only on mounting. If the key's name changes while the editor is open, the
  // typed text stays as it is.
  const [text, setText] = useState(first);
  return (
    <form
      className="flex gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit(text);
      }}
    >
      <input
        className="studio-input"
        {...{ type, placeholder }}
        autoComplete="off"
        autoFocus
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <StudioButton type="submit" variant="primary" disabled={busy || !text.trim()}>
        {action}
      </StudioButton>
    </form>
  );
}
