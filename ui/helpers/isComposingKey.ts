/**
 * Whether a key belongs to the input method that composes a word, as the Enter that ends one does. Safari reports that one
 * after `isComposing` has turned false.
 */
export const isComposingKey = ({ nativeEvent }: { readonly nativeEvent: KeyboardEvent }): boolean =>
  nativeEvent.isComposing || nativeEvent.keyCode === 229;
