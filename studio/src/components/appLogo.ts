/** The application's logo, as views show it. */
export { default as appLogoUrl } from '../../resources/icons/logo.svg';
