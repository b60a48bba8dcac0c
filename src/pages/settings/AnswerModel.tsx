/** Answer model. */
export default function AnswerModel() {
  return (
    <div className="page">
      <h1 className="title">Answer model</h1>
    </div>
  );
}
