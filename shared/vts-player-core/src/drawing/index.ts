/** The stage drawing that needs a page, for the player and the studio. The rest of the core runs without a page. */
import './fonts.css';
import './stage.css';

export * from './canvasAnimation.ts';
export * from './cutOffFilm.ts';
export * from './frameLoop.ts';
export * from './labelFit.ts';
export * from './players.ts';
