/** On its own, so that the page header does not bring the whole icon table into the first script. */
export const CHEVRON_LEFT_PATH = 'm15 18-6-6 6-6'
