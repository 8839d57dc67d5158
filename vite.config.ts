import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { LEGAL_MANIFEST_URL, MEDIA_ORIGIN } from './dev/media-places.ts'
import { buildSettingsFrom } from './src/lib/build-settings-table.ts'
import { readBuildSha } from './tools/build-sha.ts'
import { localService } from './tools/local-service-plugin.ts'
import { fillOldBrowsers } from './tools/old-browsers.ts'
import { writeOldStyles } from './tools/old-styles.ts'
import { preloadHome } from './tools/preload-home.ts'
import { SCRIPT_FILES } from './tools/script-files.ts'

/** `--mode phone` makes the app, `--mode web` the pages that shared links open. */
export default defineConfig(({ mode, command, isPreview }) => {
  const isPhone = mode !== 'web'
  // Vite keeps to itself what `npm start -- --port 3000` says.
  const [, named = process.env.PORT] = /--port[ =](\d+)/.exec(process.argv.join(' ')) ?? []
  const port = Number(named ?? (isPhone ? 5173 : 5174))
  const localOrigin = `http://localhost:${port}`
  // While it is developed, the app talks to the service that the same server answers for.
  const development =
    command === 'serve' && !isPreview
      ? {
          LUMO_API_BASE_URL: localOrigin,
          LUMO_API_BASE_URL_TEST: localOrigin,
          LUMO_LEGAL_MANIFEST_URL: LEGAL_MANIFEST_URL,
          LUMO_BUILD_MODE: 'development',
          LUMO_STAGE0_CLIP_A_URL: `${MEDIA_ORIGIN}/clips/drama-umbrella-e1.mp4`,
          LUMO_STAGE0_CLIP_B_URL: `${MEDIA_ORIGIN}/clips/drama-night-train-e1.mp4`,
        }
      : {}
  const settings = buildSettingsFrom({ LUMO_BUILD_SHA: readBuildSha(), ...development, ...process.env })
  const hasHomeAd = isPhone && settings.LUMO_BUILD_TARGET === 'test' && settings.LUMO_HOME_AD_PROBE === '1'

  return {
    plugins: [vue(), preloadHome(), fillOldBrowsers(), localService({ isPhone })],
    define: {
      // Components are written with setup() only.
      __VUE_OPTIONS_API__: 'false',
      __PHONE__: JSON.stringify(isPhone),
      __HOME_AD_PROBE__: JSON.stringify(hasHomeAd),
      __PRODUCTION__: JSON.stringify(settings.LUMO_BUILD_MODE === 'production'),
      __BUILD_SETTINGS__: JSON.stringify(settings),
    },
    css: { postcss: { plugins: [writeOldStyles()] } },
    resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
    // Vite itself passes over its own build only. The other one would reload the page, and so would what the checks write down.
    server: { port, strictPort: true, watch: { ignored: ['**/dist/**', '**/.cache/**'] } },
    preview: { port, strictPort: true },
    build: {
      outDir: `dist/${isPhone ? 'phone' : 'web'}`,
      target: 'es2022',
      cssTarget: ['chrome88', 'safari15'],
      emptyOutDir: true,
      rolldownOptions: {
        output: { codeSplitting: { groups: SCRIPT_FILES } },
        // On a busy machine a build would warn of its own slowness.
        checks: { pluginTimings: false, bundlerTimings: false },
      },
    },
  }
})
