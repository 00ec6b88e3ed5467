// The notes for translators in `qv_sdk/i18n/common_words.cpp` apply here too. Use the same terms as there.

#include <array>

#include "qv_core/api/strings.hpp"

namespace qv_core::api {
namespace {

constexpr auto ENTRIES = std::to_array<qv_sdk::i18n::Entry>({
    {
        .key = "run.started",
        .en = "The run began",
        .de = "Der Durchlauf hat begonnen",
        .es = "La ejecución ha comenzado",
        .fr = "L’exécution a commencé",
        .it = "L’esecuzione è iniziata",
        .pt = "A execução começou",
        .pl = "Przebieg się zaczął",
        .ja = "実行を開始しました",
        .ko = "실행을 시작했습니다",
        .zh = "运行已开始",
        .zh_hant = "執行已開始",
        .uk = "Запуск розпочато",
        .ru = "Запуск начат",
    },
    {
        .key = "agent.tool",
        .en = "Called {tool}",
        .de = "{tool} aufgerufen",
        .es = "Llamó a {tool}",
        .fr = "A appelé {tool}",
        .it = "Ha chiamato {tool}",
        .pt = "Chamou {tool}",
        .pl = "Wywołano {tool}",
        .ja = "{tool} を呼び出しました",
        .ko = "{tool}을(를) 호출했습니다",
        .zh = "调用了 {tool}",
        .zh_hant = "呼叫了 {tool}",
        .uk = "Викликав {tool}",
        .ru = "Вызвал {tool}",
    },
    {
        .key = "agent.identify",
        .en = "Asked who takes {url}",
        .de = "Gefragt, wer {url} übernimmt",
        .es = "Preguntó quién se encarga de {url}",
        .fr = "A demandé qui prend en charge {url}",
        .it = "Ha chiesto chi gestisce {url}",
        .pt = "Perguntou quem trata de {url}",
        .pl = "Sprawdzono, kto obsługuje {url}",
        .ja = "{url} を扱うプラグインを確認しました",
        .ko = "{url}을(를) 처리하는 플러그인을 확인했습니다",
        .zh = "查询了谁能处理 {url}",
        .zh_hant = "查詢了誰能處理 {url}",
        .uk = "Запитав, хто бере {url}",
        .ru = "Спросил, кто берёт {url}",
    },
    {
        .key = "agent.get_environment",
        .en = "Looked at what this installation can do",
        .de = "Nachgesehen, was diese Installation kann",
        .es = "Consultó qué puede hacer esta instalación",
        .fr = "A regardé ce que permet cette installation",
        .it = "Ha guardato cosa può fare questa installazione",
        .pt = "Viu o que esta instalação consegue fazer",
        .pl = "Sprawdzono, co potrafi ta instalacja",
        .ja = "このインストールでできることを確認しました",
        .ko = "이 설치에서 할 수 있는 일을 확인했습니다",
        .zh = "查看了此安装能做什么",
        .zh_hant = "查看了此安裝能做什麼",
        .uk = "Подивився, що вміє ця інсталяція",
        .ru = "Посмотрел, что умеет эта установка",
    },
    {
        .key = "agent.report_issue",
        .en = "Reported a problem to the developers: {kind}",
        .de = "Den Entwicklern ein Problem gemeldet: {kind}",
        .es = "Informó de un problema a los desarrolladores: {kind}",
        .fr = "A signalé un problème aux développeurs\u00a0: {kind}",
        .it = "Ha segnalato un problema agli sviluppatori: {kind}",
        .pt = "Comunicou um problema aos programadores: {kind}",
        .pl = "Zgłoszono problem twórcom: {kind}",
        .ja = "開発者に問題を報告しました: {kind}",
        .ko = "개발자에게 문제를 보고했습니다: {kind}",
        .zh = "向开发者报告了问题：{kind}",
        .zh_hant = "向開發者回報了問題: {kind}",
        .uk = "Повідомив розробникам про проблему: {kind}",
        .ru = "Сообщил разработчикам о проблеме: {kind}",
    },
    {
        .key = "run.finished",
        .en = "The run finished",
        .de = "Der Durchlauf ist beendet",
        .es = "La ejecución ha terminado",
        .fr = "L’exécution est terminée",
        .it = "L’esecuzione è terminata",
        .pt = "A execução terminou",
        .pl = "Przebieg się zakończył",
        .ja = "実行が終了しました",
        .ko = "실행이 끝났습니다",
        .zh = "运行已结束",
        .zh_hant = "執行已結束",
        .uk = "Запуск завершено",
        .ru = "Запуск завершён",
    },
    {
        .key = "run.stopped",
        .en = "The run was stopped",
        .de = "Der Durchlauf wurde gestoppt",
        .es = "La ejecución se ha detenido",
        .fr = "L’exécution a été arrêtée",
        .it = "L’esecuzione è stata interrotta",
        .pt = "A execução foi parada",
        .pl = "Przebieg został zatrzymany",
        .ja = "実行を停止しました",
        .ko = "실행이 중지되었습니다",
        .zh = "运行已停止",
        .zh_hant = "執行已停止",
        .uk = "Запуск зупинено",
        .ru = "Запуск остановлен",
    },
    {
        .key = "run.reconciled",
        .en = "Records checked against the disk before the start. Cut off in the last run: {stranded}",
        .de = "Die Einträge wurden vor dem Start mit dem Datenträger abgeglichen. Im letzten Durchlauf abgebrochen: "
              "{stranded}",
        .es = "Se cotejaron los registros con el disco antes de empezar. Interrumpidos en la última ejecución: "
              "{stranded}",
        .fr = "Les enregistrements ont été comparés au disque avant le démarrage. Interrompus lors de la dernière "
              "exécution\u00a0: {stranded}",
        .it = "Voci confrontate con il disco prima dell’avvio. File interrotti nell’ultima esecuzione: {stranded}",
        .pt = "Os registos foram comparados com o disco antes do início. Interrompidos na última execução: "
              "{stranded}",
        .pl = "Przed startem porównano wpisy z dyskiem. Przerwane w ostatnim przebiegu: {stranded}",
        .ja = "開始前に記録をディスクと照合しました。前回の実行で中断されたファイル数: {stranded}",
        .ko = "시작하기 전에 기록을 디스크와 대조했습니다. 지난 실행에서 중단된 파일 수: {stranded}",
        .zh = "开始前已将记录与磁盘核对。上次运行中被中断：{stranded}",
        .zh_hant = "開始前已將記錄與磁碟核對。上次執行時中斷: {stranded}",
        .uk = "Перед стартом записи звірено з диском. Обірвано під час попереднього запуску: {stranded}",
        .ru = "Перед стартом записи сверены с диском. Оборвано при прошлом запуске: {stranded}",
    },
    {
        .key = "run.files_missing",
        .en = "No longer in the folder, and not downloaded again: {count}",
        .de = "Nicht mehr im Ordner und nicht erneut heruntergeladen: {count}",
        .es = "Ya no están en la carpeta y no se descargan de nuevo: {count}",
        .fr = "Absents du dossier et non téléchargés à nouveau\u00a0: {count}",
        .it = "Non più nella cartella e non scaricati di nuovo: {count}",
        .pt = "Já não estão na pasta e não são transferidos de novo: {count}",
        .pl = "Nie ma już w folderze i nie pobrano ponownie: {count}",
        .ja = "フォルダーになく、再ダウンロードもしないファイル数: {count}",
        .ko = "폴더에 더 이상 없고 다시 다운로드하지 않는 파일 수: {count}",
        .zh = "已不在文件夹中，也不会重新下载：{count}",
        .zh_hant = "已不在資料夾中，也不會重新下載: {count}",
        .uk = "Більше немає в папці й не завантажується знову: {count}",
        .ru = "Больше нет в папке и не скачивается заново: {count}",
    },
    {
        .key = "run.worker_silent",
        .en = "The plugin went quiet and was ended. Seconds waited: {seconds}",
        .de = "Das Plugin hat sich nicht mehr gemeldet und wurde beendet. Wartezeit in Sekunden: {seconds}",
        .es = "El complemento dejó de responder y se cerró. Segundos de espera: {seconds}",
        .fr = "Le plugin ne répondait plus et a été arrêté. Secondes d’attente\u00a0: {seconds}",
        .it = "Il plugin ha smesso di rispondere ed è stato terminato. Secondi di attesa: {seconds}",
        .pt = "O plugin deixou de responder e foi terminado. Segundos de espera: {seconds}",
        .pl = "Wtyczka przestała odpowiadać i została zamknięta. Czas oczekiwania w sekundach: {seconds}",
        .ja = "プラグインが応答しなくなったため、終了しました。待機秒数: {seconds}",
        .ko = "플러그인이 응답하지 않아 종료했습니다. 대기 시간(초): {seconds}",
        .zh = "插件不再响应，已被结束。等待秒数：{seconds}",
        .zh_hant = "外掛不出聲了，已被結束。等待秒數: {seconds}",
        .uk = "Плагін перестав відповідати, і його роботу завершено. Секунд очікування: {seconds}",
        .ru = "Плагин перестал отвечать, и его работа была завершена. Секунд ожидания: {seconds}",
    },
    {
        .key = "run.worker_crashed",
        .en = "The plugin stopped without saying how it ended",
        .de = "Das Plugin hat sich beendet, ohne ein Ergebnis zu melden",
        .es = "El complemento se detuvo sin indicar cómo terminó",
        .fr = "Le plugin s’est arrêté sans indiquer de résultat",
        .it = "Il plugin si è fermato senza comunicare l’esito",
        .pt = "O plugin parou sem indicar como terminou",
        .pl = "Wtyczka zakończyła działanie, nie podając wyniku",
        .ja = "プラグインが結果を報告せずに停止しました",
        .ko = "플러그인이 결과를 알리지 않고 멈췄습니다",
        .zh = "插件已停止，但未报告结果",
        .zh_hant = "外掛已停止，但未回報結果",
        .uk = "Плагін зупинився, не повідомивши результату",
        .ru = "Плагин остановился, не сообщив результата",
    },
    {
        .key = "probe.failed",
        .en = "The plugin could not check this address",
        .de = "Das Plugin konnte diese Adresse nicht prüfen",
        .es = "El complemento no pudo comprobar esta dirección",
        .fr = "Le plugin n’a pas pu vérifier cette adresse",
        .it = "Il plugin non ha potuto verificare questo indirizzo",
        .pt = "O plugin não conseguiu verificar este endereço",
        .pl = "Wtyczce nie udało się sprawdzić tego adresu",
        .ja = "プラグインはこのアドレスを確認できませんでした",
        .ko = "플러그인이 이 주소를 확인하지 못했습니다",
        .zh = "插件未能检查此地址",
        .zh_hant = "外掛無法檢查此網址",
        .uk = "Плагін не зміг перевірити цю адресу",
        .ru = "Плагин не смог проверить этот адрес",
    },
    {
        .key = "run.core_error",
        .en = "The run broke against something in the core: {detail}",
        .de = "Der Durchlauf ist an einem Fehler im Programmkern gescheitert: {detail}",
        .es = "La ejecución falló por un problema en el núcleo del programa: {detail}",
        .fr = "L’exécution a échoué à cause d’un problème dans le cœur du programme\u00a0: {detail}",
        .it = "L’esecuzione non è riuscita per un problema nel nucleo del programma: {detail}",
        .pt = "A execução falhou devido a um problema no núcleo do programa: {detail}",
        .pl = "Przebieg został przerwany przez błąd w rdzeniu programu: {detail}",
        .ja = "プログラム本体の問題により、実行が中断されました: {detail}",
        .ko = "프로그램 코어의 문제로 실행이 중단되었습니다: {detail}",
        .zh = "运行因程序核心出错而中断：{detail}",
        .zh_hant = "執行因程式核心發生問題而中斷: {detail}",
        .uk = "Запуск перервано через помилку в ядрі програми: {detail}",
        .ru = "Запуск прерван из-за ошибки в ядре программы: {detail}",
    },
    {
        .key = "run.destination_unreachable",
        .en = "The folder to download into cannot be reached, and neither can the one it sits in: {path}. A "
              "disconnected disk, an unmounted share, or a folder that moved.",
        .de = "Weder der Zielordner noch der Ordner, in dem er liegt, ist erreichbar: {path}. Möglicherweise ist ein "
              "Laufwerk getrennt, eine Freigabe nicht eingebunden oder der Ordner wurde verschoben.",
        .es = "No se puede acceder a la carpeta de destino ni a la que la contiene: {path}. Puede deberse a un disco "
              "desconectado, a un recurso compartido sin montar o a que la carpeta se ha movido.",
        .fr = "Le dossier de destination est inaccessible, tout comme celui qui le contient\u00a0: {path}. Il peut "
              "s’agir d’un disque débranché, d’un partage non monté ou d’un dossier déplacé.",
        .it = "La cartella di destinazione non è raggiungibile, e nemmeno quella che la contiene: {path}. Può "
              "trattarsi di un disco scollegato, di una condivisione non montata o di una cartella spostata.",
        .pt = "Não é possível aceder à pasta de destino nem à pasta que a contém: {path}. Pode tratar-se de um disco "
              "desligado, de uma partilha não montada ou de uma pasta que foi movida.",
        .pl = "Folder docelowy jest niedostępny, podobnie jak folder, w którym się znajduje: {path}. Przyczyną może "
              "być odłączony dysk, niezamontowany udział sieciowy lub przeniesiony folder.",
        .ja = "保存先のフォルダーにも、その親フォルダーにもアクセスできません: {path}。ディスクが取り外されたか、"
              "共有フォルダーがマウントされていないか、フォルダーが移動された可能性があります。",
        .ko = "저장할 폴더와 그 상위 폴더에 접근할 수 없습니다: {path}. 디스크 연결이 끊겼거나, 공유 폴더가 "
              "마운트되지 않았거나, 폴더가 이동되었을 수 있습니다.",
        .zh = "无法访问下载文件夹及其上级文件夹：{path}。可能是磁盘已断开、共享未挂载，或文件夹已被移动。",
        .zh_hant = "無法存取下載資料夾及其上層資料夾: {path}。可能是磁碟已中斷連接、共用資料夾未掛載，"
                   "或資料夾已被移動。",
        .uk = "Недоступна ні папка для завантаження, ні та, у якій вона міститься: {path}. Можливо, від’єднано диск, "
              "не підключено мережевий ресурс або папку переміщено.",
        .ru = "Недоступна ни папка для загрузки, ни та, в которой она находится: {path}. Возможно, отключён диск, не "
              "подключён сетевой ресурс или папка перемещена.",
    },
    {
        .key = "run.disk_away",
        .en =
            "The disk with the folder {path} isn’t there. Connect it, and run the project again. If you no longer use "
            "that disk, create the folder yourself and put any file into it.",
        .de =
            "Das Laufwerk mit dem Ordner {path} ist nicht da. Schließen Sie es an, und starten Sie das Projekt erneut. "
            "Wenn Sie es nicht mehr verwenden, legen Sie den Ordner selbst an und speichern Sie eine beliebige Datei "
            "darin.",
        .es = "El disco con la carpeta {path} no está disponible. Conéctelo y vuelva a ejecutar el proyecto. Si ya no "
              "usa "
              "ese disco, cree usted mismo la carpeta y guarde en ella cualquier archivo.",
        .fr = "Le disque contenant le dossier {path} n’est pas là. Branchez-le, puis relancez le projet. Si vous "
              "n’utilisez plus ce disque, créez vous-même le dossier et placez-y un fichier quelconque.",
        .it = "Il disco con la cartella {path} non è disponibile. Collegarlo ed eseguire di nuovo il progetto. Se quel "
              "disco non si usa più, creare la cartella e metterci un file qualsiasi.",
        .pt =
            "O disco com a pasta {path} não está disponível. Ligue-o e execute o projeto novamente. Se já não usa esse "
            "disco, crie a pasta e coloque nela um ficheiro qualquer.",
        .pl = "Dysk z folderem {path} jest niedostępny. Podłącz go i uruchom projekt ponownie. Jeśli nie używasz już "
              "tego "
              "dysku, utwórz folder samodzielnie i umieść w nim dowolny plik.",
        .ja = "フォルダー {path} のあるディスクが見つかりません。ディスクを接続して、プロジェクトをもう一度実行して"
              "ください。そのディスクをもう使わない場合は、フォルダーを作成し、何かファイルを入れてください。",
        .ko = "{path} 폴더가 있는 디스크가 없습니다. 디스크를 연결하고 프로젝트를 다시 실행하세요. 그 디스크를 더 이상 "
              "사용하지 않는다면 폴더를 직접 만들고 아무 파일이나 넣으세요.",
        .zh = "文件夹 {path} 所在的磁盘不可用。请连接该磁盘，然后重新运行项目。如果不再使用该磁盘，请自行创建此文件夹，"
              "并放入任意一个文件。",
        .zh_hant = "資料夾 {path} 所在的磁碟無法使用。請連接該磁碟，然後重新執行專案。如果不再使用該磁碟，請自行建立此"
                   "資料夾，並放入任意一個檔案。",
        .uk = "Диск із папкою {path} недоступний. Під’єднайте його й запустіть проєкт знову. Якщо цей диск більше не "
              "використовується, створіть папку самостійно й покладіть у неї будь-який файл.",
        .ru = "Диск с папкой {path} недоступен. Подключите его и запустите проект снова. Если этот диск больше не "
              "используется, создайте папку самостоятельно и положите в неё любой файл.",
    },
    {
        .key = "run.portable_root_missing",
        .en = "The files of this project are in a portable folder, but the program was started without the option "
              "--portable-root. Start it with that option, or create the folder {path} yourself.",
        .de =
            "Die Dateien dieses Projekts liegen in einem portablen Ordner, aber das Programm wurde ohne die Option "
            "--portable-root gestartet. Starten Sie es mit dieser Option, oder legen Sie den Ordner {path} selbst an.",
        .es = "Los archivos de este proyecto están en una carpeta portátil, pero el programa se inició sin la opción "
              "--portable-root. Inícielo con esa opción o cree usted mismo la carpeta {path}.",
        .fr = "Les fichiers de ce projet se trouvent dans un dossier portable, mais le programme a été lancé sans "
              "l’option --portable-root. Lancez-le avec cette option, ou créez vous-même le dossier {path}.",
        .it = "I file di questo progetto si trovano in una cartella portatile, ma il programma è stato avviato senza "
              "l’opzione --portable-root. Avviarlo con questa opzione, oppure creare la cartella {path}.",
        .pt = "Os ficheiros deste projeto estão numa pasta portátil, mas o programa foi iniciado sem a opção "
              "--portable-root. Inicie-o com essa opção ou crie a pasta {path}.",
        .pl = "Pliki tego projektu znajdują się w folderze przenośnym, ale program uruchomiono bez opcji "
              "--portable-root. Uruchom go z tą opcją albo utwórz folder {path}.",
        .ja =
            "このプロジェクトのファイルはポータブルフォルダーにありますが、プログラムが --portable-root "
            "オプションなしで起動されました。このオプションを付けて起動するか、フォルダー {path} を作成してください。",
        .ko = "이 프로젝트의 파일은 휴대용 폴더에 있지만 프로그램이 --portable-root 옵션 없이 시작되었습니다. 이 "
              "옵션으로 다시 시작하거나 {path} 폴더를 직접 만드세요.",
        .zh = "此项目的文件位于便携文件夹中，但程序启动时未使用 --portable-root 选项。请使用该选项启动，或自行创建"
              "文件夹 {path}。",
        .zh_hant = "此專案的檔案位於可攜式資料夾中，但程式啟動時未使用 --portable-root 選項。請使用該選項啟動，"
                   "或自行建立資料夾 {path}。",
        .uk = "Файли цього проєкту лежать у портативній папці, але програму запущено без параметра --portable-root. "
              "Запустіть її з цим параметром або створіть папку {path} самостійно.",
        .ru = "Файлы этого проекта лежат в переносимой папке, но программа запущена без параметра --portable-root. "
              "Запустите её с этим параметром или создайте папку {path} самостоятельно.",
    },
    {
        .key = "run.refused",
        .en = "Waited its turn, then could not start: {reason}",
        .de = "War an der Reihe, konnte aber nicht starten: {reason}",
        .es = "Esperó su turno, pero no pudo iniciarse: {reason}",
        .fr = "A attendu son tour, mais n’a pas pu démarrer\u00a0: {reason}",
        .it = "Ha atteso il suo turno, ma non ha potuto avviarsi: {reason}",
        .pt = "Esperou pela sua vez, mas não conseguiu iniciar: {reason}",
        .pl = "Przebieg doczekał się swojej kolei, ale nie mógł się rozpocząć: {reason}",
        .ja = "順番が来ましたが、開始できませんでした: {reason}",
        .ko = "차례가 되었지만 시작하지 못했습니다: {reason}",
        .zh = "已轮到此项目，但未能开始：{reason}",
        .zh_hant = "已輪到此專案，但無法開始: {reason}",
        .uk = "Черга надійшла, але розпочати не вдалося: {reason}",
        .ru = "Очередь подошла, но начать не удалось: {reason}",
    },
    {
        .key = "run.unresolved",
        .en = "The run ended without downloading all the files it found. Not downloaded: {count}",
        .de = "Der Durchlauf endete, ohne alle gefundenen Dateien herunterzuladen. Nicht heruntergeladen: {count}",
        .es = "La ejecución terminó sin descargar todos los archivos encontrados. Sin descargar: {count}",
        .fr = "L’exécution s’est terminée sans télécharger tous les fichiers trouvés. Non téléchargés\u00a0: {count}",
        .it = "L’esecuzione è terminata senza scaricare tutti i file trovati. Non scaricati: {count}",
        .pt = "A execução terminou sem transferir todos os ficheiros encontrados. Por transferir: {count}",
        .pl = "Przebieg zakończył się bez pobrania wszystkich znalezionych plików. Nie pobrano: {count}",
        .ja = "見つかったファイルの一部をダウンロードしないまま、実行が終了しました。未ダウンロード数: {count}",
        .ko = "찾은 파일 중 일부를 다운로드하지 못한 채 실행이 끝났습니다. 다운로드하지 못한 파일 수: {count}",
        .zh = "运行已结束，但找到的文件未全部下载。未下载：{count}",
        .zh_hant = "執行已結束，但找到的檔案未全部下載。未下載: {count}",
        .uk = "Запуск завершився, але не всі знайдені файли завантажено. Не завантажено: {count}",
        .ru = "Запуск завершился, но не все найденные файлы скачаны. Не скачано: {count}",
    },
    {
        .key = "items.discarded",
        .en = "Files thrown away. Removed: {count}, of them from disk: {files_removed}",
        .de = "Dateien verworfen. Entfernt: {count}, davon vom Datenträger: {files_removed}",
        .es = "Archivos descartados. Eliminados: {count}; de ellos, del disco: {files_removed}",
        .fr = "Fichiers écartés. Supprimés\u00a0: {count}, dont du disque\u00a0: {files_removed}",
        .it = "File scartati. Rimossi: {count}, di cui dal disco: {files_removed}",
        .pt = "Ficheiros descartados. Removidos: {count}; destes, do disco: {files_removed}",
        .pl = "Odrzucono pliki. Usunięto: {count}, w tym z dysku: {files_removed}",
        .ja = "ファイルを破棄しました。削除数: {count}、うちディスクからの削除数: {files_removed}",
        .ko = "파일을 버렸습니다. 제거한 파일 수: {count}, 그중 디스크에서 삭제한 파일 수: {files_removed}",
        .zh = "文件已丢弃。已移除：{count}，其中从磁盘删除：{files_removed}",
        .zh_hant = "檔案已捨棄。已移除: {count}，其中從磁碟刪除: {files_removed}",
        .uk = "Файли відкинуто. Вилучено: {count}, з них із диска: {files_removed}",
        .ru = "Файлы отброшены. Удалено: {count}, из них с диска: {files_removed}",
    },
});

}  // namespace

// `constinit` makes the compiler reject this line unless the dictionary can be built at compile
// time. Code that runs during the start-up of other static objects can therefore use it already,
// in whatever order those are initialised. An entry or a constructor that needs work at run time
// would break the build here, not the start of the program. As a `const` at namespace scope, it
// can be seen from other source files only if a declaration before it says `extern`.
constinit const qv_sdk::i18n::Dictionary CORE{ENTRIES};

}  // namespace qv_core::api
