import { startMediaWorker } from './posed-phone/media-host'

// In a browser the app has no phone to wait for. So it is started from here, once sample pictures and videos can load.
try {
  await startMediaWorker()
} finally {
  const app = new URL(import.meta.url).searchParams.get('app') ?? ''
  await import(/* @vite-ignore */ app)
}
