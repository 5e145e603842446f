// Tests of the page's stores reach components through the table of document kinds. Their own types are checked with
// the page.
declare module '*.vue' {
  const component: import('vue').Component;
  export default component;
}
