/** Parts the facts of a line. */
export const DOT = ' · '

/** Cuts a text where a breath would be taken. What parts two phrases stands between them: at the end of one, it isn't seen. */
export const phrasesOf = (text: string): readonly string[] =>
  text.match(/ · |\s+|\S(?:(?! · )[^\n，。；！？·》])*[，。；！？·》、”’」』）]*/g) ?? []
