// The data file lies beside `src`, where the compiler may not look; package.json's `imports` leads to it.
declare module "#jlcpcb-stackups" {
  const data: unknown;
  export default data;
}
