import { shallowRef, type FunctionalComponent } from 'vue'

/** Stands above every page and its layers, and stays while pages change. Empty until the developer tools fill it. */
export const overPages = shallowRef<FunctionalComponent>()
