/** Knows which pages this build has. Filled by `runtime/`; until then every page counts as there. */
export const builtPages = { has: (_route: string): boolean => true }

/** A control whose page doesn't exist yet isn't shown. It appears with the page. */
export const leadsSomewhere = (url: string): boolean => builtPages.has(url.replace(/^\/|\?.*$/g, ''))
