export { default as appLogoUrl } from '../../resources/icons/logo.svg';
