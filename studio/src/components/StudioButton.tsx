/*
 * Wraps the native button in the studio's look. Variant, size and loading become class names, and
 * other props go straight to the element. The icon button builds on the plain one and adds a name
 * that can be seen and read out.
 */
import clsx from 'clsx';
import type { ComponentProps } from 'react';

export type ButtonVariant = 'primary' | 'secondary' | 'ghost' | 'danger';
export type ButtonSize = 'default' | 'compact';

export interface StudioButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Shows a spinner and takes no clicks while the button's action runs. */
  loading?: boolean;
}

/**
 * Clsx drops the false parts, so 'danger' with 'compact' gives "studio-btn studio-btn--danger
 * studio-btn--compact".
 */
function studioButtonClassName(
  variant: ButtonVariant = 'secondary',
  size: ButtonSize = 'default',
  loading = false,
  className?: string,
): string {
  return clsx(
    'studio-btn',
    `studio-btn--${variant}`,
    size === 'compact' && 'studio-btn--compact',
    loading && 'is-loading',
    className,
  );
}

export function StudioButton({
  variant,
  size,
  loading = false,
  type = 'button',
  className,
  disabled,
  ...rest
}: StudioButtonProps) {
  // The rest is spread first, so that it can't override the computed class or the disabled state.
  return (
    <button
      {...rest}
      type={type}
      className={studioButtonClassName(variant, size, loading, className)}
      disabled={disabled || loading}
    />
  );
}

export interface IconButtonProps extends Omit<StudioButtonProps, 'title' | 'aria-label'> {
  /** The button's name: its tooltip, and the text for screen readers. */
  label: string;
}

export function IconButton({ label, className, ...rest }: IconButtonProps) {
  // A caller may replace the variant and size, which stand before the spread, but not the name,
  // which stands after it.
  return (
    <StudioButton
      variant="ghost"
      size="compact"
      {...rest}
      className={clsx('is-icon', className)}
      title={label}
      aria-label={label}
    />
  );
}
