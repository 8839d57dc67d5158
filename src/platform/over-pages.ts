import { shallowRef, type FunctionalComponent } from 'vue'

/** Stands above every page and whatever lies over it, and stays while pages change. Empty until somebody fills it. */
export const overPages = shallowRef<FunctionalComponent>()
