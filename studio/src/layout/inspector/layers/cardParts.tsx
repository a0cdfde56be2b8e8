/*
 * Shared parts of the layer cards: the title with its badge, the alert, the notice for a view
 * without settings, and the hook behind the alert. A card runs its changes through `attempt` and
 * hands `refusal` to `CardAlert`.
 */
import { type ReactNode, useState } from 'react';
import { getSemanticBadgeStyle, type SemanticRole } from '#core';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';

/** Runs an action that may be refused, and keeps the reason for the card to show until an action succeeds. */
export function useRefusal() {
  const [refusal, setRefusal] = useState('');
  // The old reason is cleared only after the action has returned. If it throws, the new reason
  // takes its place.
  const attempt = (action: () => void) => {
    try {
      action();
      setRefusal('');
    } catch (error) {
      setRefusal(errorText(error));
    }
  };
  return { refusal, attempt };
}

/**
 * Renders no paragraph for an empty text, so cards can include it without a condition.
 */
export function CardAlert({ children }: { children: string }) {
  return (
    children && (
      <p role="alert" className="card-alert">
        {children}
      </p>
    )
  );
}

export function CardTitle({ name, badge, tone }: { name: string; badge: string; tone: SemanticRole }) {
  return (
    <span className="layer-title">
      <span title={name}>{name}</span>
      <span className="menu-row-badge" style={getSemanticBadgeStyle(tone)}>
        {badge}
      </span>
    </span>
  );
}

export function NoSchemaConfigNotice(): ReactNode {
  const { t } = useLanguage();
  return <p className="prop-note">{t('inspector.extView.no_schema_hint', '该视图没有可配置项')}</p>;
}
