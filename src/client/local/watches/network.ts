import { refusedWatch, type View } from './start'

export const watchConnection: View<'connection'> = () => {
  throw refusedWatch('connection', ' без источника')
}

export const watchDiagnostics: View<'diagnostics'> = () => {
  throw refusedWatch('diagnostics', ' без источника')
}

export const watchPools: View<'pools'> = () => {
  throw refusedWatch('pools', ' без источника')
}

export const watchRoute: View<'route'> = () => {
  throw refusedWatch('route', ' без источника')
}
