/*
 * Mounts a single sample screen inside the real page host, as the query asks. The screen is
 * wrapped in the app's page shell, and that wrapper is served for whatever page the host requests,
 * with the sample's route as the entry page. The host is started before the app is mounted, and
 * the splash closes last.
 */
import { createApp, defineComponent, h } from 'vue'
import AppPageShell from '@/components/shell/AppPageShell.vue'
import { addPageStyles } from '@/lib/routes/page-style'
import { PAGE_TABLE } from '@/lib/routes/page-table'
import { AppFrame, finishHostStart, PageStack, startPageHost } from '@/platform/page-host'
import { whenShellReady } from '@/platform/shell'
import { closeNativeSplash } from '@/platform/splash'
import '@/styles/base.css'
import { SCREENS } from './samples'

// One screen in one of its states, on the ground that its route gives it: ?screen=CastAcceptScreen&state=loading&scale=1.2
const query = new URLSearchParams(location.search)
const sample = SCREENS[query.get('screen') ?? '']
if (!sample) throw new Error('There is no sample of this screen')
/**
 * An unknown or missing state shows the sample's first one, whereas an unknown screen stops the
 * page above.
 */
const state = sample.states[query.get('state') ?? ''] ?? Object.values(sample.states)[0]

await whenShellReady()
const { default: Screen } = await sample.load()
/**
 * The sample's own shell settings come last and win over these defaults.
 */
const shell = { bodyMode: 'overlay', insetTop: 'chrome', motionEnter: false, ...sample.shell } as const
const page = defineComponent(() => () => h(AppPageShell, shell, () => h(Screen, state)))
addPageStyles(PAGE_TABLE)
startPageHost({ pages: () => () => Promise.resolve({ default: page }), hooks: {}, entryPage: sample.route })
const scale = { '--settings-font-scale': query.get('scale') ?? '1' }
createApp({ render: () => h(AppFrame, { style: scale }, () => h(PageStack)) }).mount('#app')
finishHostStart()
closeNativeSplash()?.()
