/** Tells the canvas kit that its fonts lie on this site. It must run before the kit, which would ask a public host. */

Object.assign(window, {
  EXCALIDRAW_ASSET_PATH: import.meta.env.DEV
    ? "/node_modules/@excalidraw/excalidraw/dist/prod/"
    : "/excalidraw/",
});
