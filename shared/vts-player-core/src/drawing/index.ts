/** What the player and the studio's monitor both need of a page to draw a stage. The rest of the core runs without one. */
import './fonts.css';
import './stage.css';

export * from './canvasAnimation.ts';
export * from './cutOffFilm.ts';
export * from './frameLoop.ts';
export * from './labelFit.ts';
export * from './players.ts';
