import clsx from 'clsx';
import type { ComponentProps } from 'react';

export type ButtonVariant = 'primary' | 'secondary' | 'ghost' | 'danger';
export type ButtonSize = 'default' | 'compact';

export interface StudioButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Shows that the work goes on, and takes no further clicks. */
  loading?: boolean;
}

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

/** The standard button. */
export function StudioButton({
  variant,
  size,
  loading = false,
  type = 'button',
  className,
  disabled,
  ...rest
}: StudioButtonProps) {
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
  /** Its name, which shows while the pointer rests on it. */
  label: string;
}

/** An icon alone, quiet until the pointer is on it. */
export function IconButton({ label, className, ...rest }: IconButtonProps) {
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
