import { startMediaWorker } from './posed-phone/media-host'
import { openMicrophone } from './posed-phone/microphone/hearing'

// In a browser the app has no phone to wait for. So it is started from here, once sample pictures and videos can load.
try {
  if (navigator.mediaDevices) navigator.mediaDevices.getUserMedia = () => openMicrophone()
  await startMediaWorker()
} finally {
  const app = document.createElement('script')
  app.type = 'module'
  app.src = new URL(import.meta.url).searchParams.get('app') ?? ''
  document.head.append(app)
}
