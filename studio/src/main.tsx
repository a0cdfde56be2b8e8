import '@fontsource-variable/inter/wght.css';
import './styles.css';
import { startStudio } from './entry.tsx';

startStudio();
