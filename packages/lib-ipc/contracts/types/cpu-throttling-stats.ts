/** As the native module reports them. */
export interface CpuThrottlingStats {
  osSpecificDetails: { type: 'macos' | 'windows'; [detail: string]: unknown }
  [figure: string]: unknown
}
