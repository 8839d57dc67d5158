/** True in the app when its first page stands: home opens earlier, but only then does the address follow. */
export const FIRST_PAGE = `location.hash.startsWith('#/pages/') && !!document.querySelector('.page:not([inert]) > *')`
