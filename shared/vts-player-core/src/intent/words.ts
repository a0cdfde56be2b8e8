// Sentences in Latin letters compare by whole words, where Chinese ones compare by characters.

/** Whether both texts have words, and all their letters are Latin. */
export function areLatin(a: string, b: string): boolean {
  const hasWords = [a, b].every((text) => /[\p{L}\p{N}]/u.test(text));
  return hasWords && /\p{Script=Latin}/u.test(a + b) && !/(?!\p{Script=Latin})\p{L}/u.test(a + b);
}

const CLAUSE_ENDS = /[,.;:!?…，。；：！？]+/u;
const WORD = /[\p{L}\p{N}][\p{L}\p{N}']*/gu;
const NEGATION =
  /^(?:no|not|never|cannot|(?:do|does|did|ca|wo|would|should|could|is|are|was|were|have|has|had|must|need)n'?t)$/;
/** Common words that say little about the meaning of a sentence. */
const LIGHT_WORDS =
  ' a an the this that to of in on at for with from and or i you he she it we they me him her us them my your his its ' +
  'our their am is are was were be been do does did will would can could shall should have has had want need going ' +
  'please just ever let s m re ve ll d ';

/** Reads negations like "don't" as "not". Any other apostrophe separates two words: "I'm", "l'ambulance". */
const readWord = (word: string) => (NEGATION.test(word) ? 'not' : word.split("'").filter(Boolean));

const splitClauses = (text: string): string[][] => {
  const clauses: string[][] = [];
  for (const clause of text.toLowerCase().replaceAll('’', "'").split(CLAUSE_ENDS)) {
    const words = clause.match(WORD) ?? [];
    const last = clauses.at(-1);
    // In "Open the door? No!", the "no" negates the clause before it. In "No, open the door", it negates nothing.
    if (last && words.every((word) => NEGATION.test(word))) last.push(...words);
    else if (words.length > 0) clauses.push(words);
  }
  return clauses;
};

const readClauses = (text: string) => splitClauses(text).map((clause) => clause.flatMap(readWord));
const readWords = (text: string) => readClauses(text).flat();
const isLight = (word?: string) => LIGHT_WORDS.includes(` ${word} `);
const withoutLight = (words: readonly string[]) => words.filter((word) => !isLight(word));

/** Whether a word is another one with a usual ending: "keys", "opened", "llaves", "Briefe". */
function isForm(word: string, base: string): boolean {
  // "Note" is no form of "not", nor "listen" of "list".
  if (base.length < 3 || isLight(base) || isLight(word) || base === 'not' || word === 'listen') return false;
  // Short words like "run" double their last letter. If it stays single, the word is another: "hat" and "hated".
  const stem = /^[^aeiou]+[aeiou][bdgmnprt]$/.test(base) ? base + base.at(-1) : base.replace(/(?<!e)e$/, '');
  return word === `${base}s` || ['e', 'es', 'ed', 'en', 'ing'].some((ending) => word === stem + ending);
}

/** Gives the words of a sentence the form that they have in other texts: "the keys" becomes "the key". */
export function adoptForms(text: string, others: readonly string[]): string {
  const known = others.flatMap(readWords);
  return text.replace(/\p{Script=Latin}+/gu, (word) => {
    const said = word.toLowerCase();
    return known.find((one) => isForm(said, one) || (one.endsWith('s') && isForm(one, said))) ?? word;
  });
}

const denies = (clause: readonly string[]) => clause.includes('not');
export const saysNot = (text: string): boolean => denies(readWords(text));

const isNo = (text: string) =>
  splitClauses(text)
    .flat()
    .every((word) => word === 'no');

/** Before one of these words, "no" is no refusal: "no problem". */
const NO_REFUSAL = /^(?:problem|worries|doubt|idea)$/;

/** Whether a clause says "no", as "no thanks" and "I'd rather not" do. "I do not know" and "I have no idea" don't. */
const answersNo = (clause: readonly string[]): boolean =>
  clause.some((word, at) => {
    if (!NEGATION.test(word) || NO_REFUSAL.test(clause[at + 1] ?? '')) return false;
    const isOfVerb = !/^(?:no|not|never)$/.test(word) || isLight(clause[at - 1]);
    return !isOfVerb || withoutLight(clause.slice(at + 1)).every((next) => NEGATION.test(next));
  });

/** A "not" negates a keyword if at most one word, light ones aside, is between them: "do not call an ambulance". */
const NEGATION_REACH = 2;

/** Finds a keyword in a sentence. Undefined if the sentence doesn't have it. */
export function findWords(text: string, keyword: string): { isNegated: boolean } | undefined {
  if (isNo(keyword)) return splitClauses(text).some(answersNo) ? { isNegated: false } : undefined;
  const wanted = readWords(keyword);
  const clauses = readClauses(text);
  for (const [index, clause] of clauses.entries()) {
    // A keyword may run on into the next clause, since a name may have a dot inside: "Dr. Miller".
    const rest = clauses.slice(index).flat();
    const at = clause.findIndex((_, start) => wanted.every((word, place) => rest[start + place] === word));
    if (at < 0) continue;
    const before = withoutLight(clause.slice(0, at)).slice(-NEGATION_REACH);
    return { isNegated: !wanted.includes('not') && before.includes('not') };
  }
  return undefined;
}

/**
 * Returns the words by which two texts are compared. Skips clauses of `said` that are negated when `meant` isn't, or
 * the other way round. Light words count only if `meant` has no others: "her" or "him".
 */
export function weighWords(said: string, meant: string): [said: string[], meant: string[]] {
  const wanted = readClauses(meant);
  const isMeant = (clause: string[]) => wanted.some((one) => denies(one) === denies(clause));
  const clauses = isNo(meant) ? splitClauses(said).filter(answersNo) : splitClauses(said);
  const all = clauses.map((clause) => clause.flatMap(readWord)).filter(isMeant);
  const heavy = withoutLight(wanted.flat());
  return heavy.length > 0 ? [withoutLight(all.flat()), heavy] : [all.flat(), wanted.flat()];
}
