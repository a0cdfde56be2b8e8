import '@fontsource-variable/inter/wght.css';
import '@xyflow/react/dist/base.css';
import './styles.css';
