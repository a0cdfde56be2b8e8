export * from './LoginModal.tsx';
