/** The site of the sibling product, which the start page asks for its newest builds. */
export const CORVELLINA_OFFICIAL_URL = 'https://corvellina.example.com';
