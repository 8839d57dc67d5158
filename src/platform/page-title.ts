import { watch } from 'vue'
import { APP_CONFIGURATION } from '@/lib/routes/app-configuration'
import { onShow, topPage, usePage } from './page-host'

/** What a browser and chat apps call a shared page: by the name of its work or person, and until that is known by the app's. */
export function usePageTitle(readName: () => string | undefined): void {
  if (__PHONE__) return
  const page = usePage()
  const show = (): void => {
    if (topPage() === page) document.title = readName() || APP_CONFIGURATION.appname
  }
  onShow(show)
  watch(readName, show)
}
