export interface OsInfo {
  name: string
  version?: string
  kernel_version?: string
  build?: string
}
