import { createApp, h, shallowRef } from 'vue'
import BarePage from './BarePage.vue'

// The least that Vue needs to show a page and to swap it for another: the app is measured against it.
const number = shallowRef(0)
createApp({ render: () => h(BarePage, { key: number.value, title: `第 ${number.value} 页` }) }).mount('#app')
addEventListener('hashchange', () => (number.value = Number(location.hash.slice(1))))
