/** Publish a prompt. */
export default function PromptPublishPage() {
  return (
    <div className="page">
      <h1 className="title">Publish a prompt</h1>
    </div>
  );
}
