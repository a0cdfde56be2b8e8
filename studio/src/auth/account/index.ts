export * from './accountApi.ts';
export * from './accountRules.ts';
export * from './OtpInput.tsx';
export * from './PasswordField.tsx';
export * from './useCountdown.ts';
