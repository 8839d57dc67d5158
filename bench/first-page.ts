/** True in the app when its first page stands: home opens earlier, but only then does the address follow. */
export const FIRST_PAGE = `location.hash.startsWith('#/pages/') && !!document.querySelector('.page:not([inert]) > *')`

/** The welcome page comes once a day; after this, the feed is the first page. */
export const WELCOMED_TODAY = `localStorage.setItem('lumo.app.startup.lastShownAt', '"' + Date.now() + '"')`
