/** Offered by some browsers only. */
interface Window {
  showSaveFilePicker?: (options: { suggestedName: string }) => Promise<FileSystemFileHandle>
}

interface Navigator {
  audioSession?: { type: 'auto' | 'playback' }
}
