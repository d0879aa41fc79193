import { refusedWatch, type View } from './start'

export const watchCollections: View<'collections'> = () => {
  throw refusedWatch('collections', ' без источника')
}

export const watchCollection: View<'collection'> = () => {
  throw refusedWatch('collection', ' без источника')
}

export const watchPlaylists: View<'playlists'> = () => {
  throw refusedWatch('playlists', ' без источника')
}
